import { app } from "./app";
import { accounts } from "./accounts";
import { rooms } from "./rooms";
import { conversation } from "./conversation";
import { details } from "./details";
import { calls } from "./calls";
import { channels } from "./channels";
import { wallet } from "./wallet";
import { settings } from "./settings";
import { bugReports } from "./bugReports";

export const en = {
  ...app,
  ...accounts,
  ...rooms,
  ...conversation,
  ...details,
  ...calls,
  ...channels,
  ...wallet,
  ...settings,
  ...bugReports,
};

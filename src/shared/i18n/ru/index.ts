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
import type { Dictionary } from "../dictionaries";

export const ru: Dictionary = {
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

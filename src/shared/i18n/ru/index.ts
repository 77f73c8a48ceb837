import type { Dictionary } from "../dictionary";
import { accounts } from "./accounts";
import { app } from "./app";
import { bugReports } from "./bugReports";
import { calls } from "./calls";
import { channels } from "./channels";
import { conversation } from "./conversation";
import { details } from "./details";
import { download } from "./download";
import { rooms } from "./rooms";
import { settings } from "./settings";
import { wallet } from "./wallet";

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
  ...download,
};

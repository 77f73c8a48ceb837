/** The texts of both languages. Each part stands beside its translation, which packs them smaller: they share their keys. */
import { app as enApp } from "./en/app";
import { app as ruApp } from "./ru/app";
import { accounts as enAccounts } from "./en/accounts";
import { accounts as ruAccounts } from "./ru/accounts";
import { rooms as enRooms } from "./en/rooms";
import { rooms as ruRooms } from "./ru/rooms";
import { conversation as enConversation } from "./en/conversation";
import { conversation as ruConversation } from "./ru/conversation";
import { details as enDetails } from "./en/details";
import { details as ruDetails } from "./ru/details";
import { calls as enCalls } from "./en/calls";
import { calls as ruCalls } from "./ru/calls";
import { channels as enChannels } from "./en/channels";
import { channels as ruChannels } from "./ru/channels";
import { wallet as enWallet } from "./en/wallet";
import { wallet as ruWallet } from "./ru/wallet";
import { settings as enSettings } from "./en/settings";
import { settings as ruSettings } from "./ru/settings";
import { bugReports as enBugReports } from "./en/bugReports";
import { bugReports as ruBugReports } from "./ru/bugReports";
import { download as enDownload } from "./en/download";
import { download as ruDownload } from "./ru/download";

/** A text, or its forms by number: one and other in English; one, few and many in Russian. `count` or `n` decides. */
export type Text = string | readonly string[];
export type Dictionary = Record<TextKey, Text>;
export type TextKey = keyof typeof texts;

const texts = {
  ...enApp,
  ...enAccounts,
  ...enRooms,
  ...enConversation,
  ...enDetails,
  ...enCalls,
  ...enChannels,
  ...enWallet,
  ...enSettings,
  ...enBugReports,
  ...enDownload,
};
export const en: Dictionary = texts;

export const ru: Dictionary = {
  ...ruApp,
  ...ruAccounts,
  ...ruRooms,
  ...ruConversation,
  ...ruDetails,
  ...ruCalls,
  ...ruChannels,
  ...ruWallet,
  ...ruSettings,
  ...ruBugReports,
  ...ruDownload,
};

import { beforeStart } from "./beforeStart";

export const app = {
  ...beforeStart,
  "nav.chats": "Chats",
  "nav.contacts": "Contacts",
  "nav.settings": "Settings",
  "nav.newGroup": "New group",
  "nav.back": "Go back",
  "nav.closeSearch": "Close search",
  "nav.main": "Main navigation",

  "titleBar.appName": "Kavro Chat",
  "titleBar.minimize": "Minimize",
  "titleBar.maximize": "Maximize",
  "titleBar.close": "Close",

  "common.button": "button",
  "common.cancel": "Cancel",
  "common.close": "Close",
  "common.discardQuestion": "Discard this?",
  "common.discardHint": "What you have written will be lost.",
  "common.discard": "Discard",
  "common.loading": "Loading...",
  "common.unknownUser": "User",
  "common.encryptedChat": "Chat",

  "date.today": "Today",
  "date.yesterday": "Yesterday",

  "locale.en": "English",
  "locale.ru": "Русский",

  "boot.loadingScripts": "Loading scripts…",
  "boot.secureConnection": "Starting secure connection…",
  "boot.authenticating": "Authenticating…",
  "boot.connectingServer": "Connecting to server…",
  "boot.syncingMessages": "Syncing messages…",
  "boot.loading": "Loading Kavro Chat…",
  "boot.failed": "Failed to start Kavro Chat",
  "boot.settingsMissing": "The settings didn't load: settings.js is missing or has a mistake in it.",
  "boot.settingUnknown": "settings.js names “{name}”, and there is no such setting.",
  "boot.serverForgotten": "settings.js no longer names a chat server. Your chats are on {host}.",
  "boot.matrixUnreachable": "Couldn't reach the chat server",
  "boot.tooManySignIns": [
    "Too many people are signing in. Trying again in {count} minute.",
    "Too many people are signing in. Trying again in {count} minutes.",
  ],
  "boot.noNewAccounts": "This server takes no new accounts.",
  "boot.profileUnclear":
    "The platform's servers say different things about your profile. You can change it once they agree.",
  "boot.platformUnreachable": "Couldn't reach the platform: names, your balance and channels don't load.",
  "boot.matrixUnreachableHint":
    "Check your connection and try again. If the problem persists, the server may be temporarily unavailable.",
  "boot.storageFull":
    "No storage left on this device: new messages can't be saved. Free up some, or reload to go on without saving.",
  "boot.nothingSaved": "No storage left on this device: messages show, but aren't saved until you free up some.",
  "boot.databasesLost":
    "The device has closed this page's storage: until you reload, no messages arrive and none are sent.",
  "boot.clearing": "Clearing…",
  "boot.clearCache": "Clear cache & retry",
  "boot.withoutTor": "Start without Tor",

  "sync.offline": "Waiting for network...",
  "sync.connecting": "Connecting...",
  "sync.catchingUp": "Updating...",
  "sync.upToDate": "Up to date",
  "sync.connected": "Connected",
  "sync.error": "Failed to connect",

  "appBanner.subtitle": "Get the app for a better experience",
  "appBanner.download": "Download",
  "appBanner.close": "Close",

  "banner.androidTitle": "Kavro Chat is available as an Android app",
  "banner.androidCta": "Download APK",
  "banner.androidDismiss": "Continue in browser",
};

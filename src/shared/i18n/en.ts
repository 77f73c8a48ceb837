export const en: Record<string, string> = {
  "titleBar.appName": "Kavro Chat",
  "date.today": "Today",
  "date.yesterday": "Yesterday",
  "boot.loading": "Loading Kavro Chat…",
  "boot.loadingScripts": "Loading scripts…",
  "boot.secureConnection": "Starting secure connection…",
  "boot.authenticating": "Authenticating…",
  "boot.connectingServer": "Connecting to server…",
  "boot.syncingMessages": "Syncing messages…",
  "boot.failed": "Failed to start Kavro Chat",
  "boot.matrixUnreachable": "Couldn't reach the chat server",
  "boot.matrixUnreachableHint":
    "Check your connection and try again. If the problem persists, the server may be temporarily unavailable.",
  "boot.retry": "Retry",
  "boot.clearCache": "Clear cache & retry",
  "boot.clearing": "Clearing…",
  "invite.malformed": "Invalid invite link",
};

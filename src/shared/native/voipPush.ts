/** Pushes that let an iPhone ring while the application does not run. They have a token of their own. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";

interface IOSVoIPPushPlugin {
  /** Empty while the system has not given one. */
  getToken(): Promise<{ token: string }>;
  addListener(event: "voipTokenReceived", listener: (data: { token: string }) => void): Promise<PluginListenerHandle>;
  addListener(event: "voipTokenInvalidated", listener: () => void): Promise<PluginListenerHandle>;
}

export const IOSVoIPPush = registerPlugin<IOSVoIPPushPlugin>("IOSVoIPPush");

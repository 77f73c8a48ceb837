/** VoIP push messages, which make an iPhone ring while the application does not run. They need a separate token. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";

interface IOSVoIPPushPlugin {
  /** Empty until the system has issued a token. */
  getToken(): Promise<{ token: string }>;
  addListener(event: "voipTokenReceived", listener: (data: { token: string }) => void): Promise<PluginListenerHandle>;
  addListener(event: "voipTokenInvalidated", listener: () => void): Promise<PluginListenerHandle>;
}

export const IOSVoIPPush = registerPlugin<IOSVoIPPushPlugin>("IOSVoIPPush");

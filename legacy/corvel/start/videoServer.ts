/** Chooses the server for the user's video uploads. The client for these servers is published by the page. */
import type { Host } from "../host";

export interface VideoServers {
  init?(): unknown;
  clear?(): unknown;
  allServers?(): Promise<string[][]>;
  removeAccount?(account: { id: string }, server: { host: string }): Promise<unknown>;
  getDirectVideoInfo(video: { id?: string | null }, server: { host?: string | null }): Promise<any>;
  api: {
    proxy: { roys(query: { type: "upload" }): Promise<Record<string, string> | undefined> };
    user: { getClientId(): Promise<{ client_id?: string; client_secret?: string } | undefined> };
  };
}

const page = globalThis as { PeerTubeHalvora?: new (app: Host) => VideoServers };

/** Picks a random server and registers this client with it. */
export async function preparePeertubeServer(app: Host): Promise<void> {
  if (app.options.peertubeServer) return;
  if (!page.PeerTubeHalvora) throw "No peertube handler";
  app.peertubeHandler = new page.PeerTubeHalvora(app);
  const { proxy, user } = app.peertubeHandler.api;
  const servers = Object.values((await proxy.roys({ type: "upload" })) ?? {});
  app.options.peertubeServer = servers[Math.floor(Math.random() * servers.length)];
  try {
    app.options.peertubeCreds = await user.getClientId();
  } catch (error) {
    delete app.options.peertubeServer; // the next start picks another one
    throw error;
  }
}

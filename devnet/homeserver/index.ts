/**
 * A Matrix home server for development and tests: the part of the client-server API that the messenger uses, over one
 * state in memory. It listens on loopback only, on two ports that show the same data. It is as strict as a server in
 * the field, and `controls` makes it misbehave.
 */
import type { HomeserverControls } from "./controls.ts";

export type { HomeserverControls, HomeserverSettings, PortName, RequestMatch } from "./controls.ts";

/** The whole state as plain JSON. Only a home server reads it. */
export type HomeserverSnapshot = Record<string, unknown>;

export interface HomeserverOptions {
  /** Ports to listen on; 0 or none takes a free one. */
  port?: number;
  mirrorPort?: number;
  /** Server name in user ids, aliases and media addresses; without one, "localhost:" and the main port. */
  name?: string;
  /** What an earlier server's `snapshot()` gave. */
  state?: HomeserverSnapshot;
}

export interface HomeserverHandle {
  /** Base addresses without a trailing slash, such as "http://127.0.0.1:8448". */
  urls: { main: string; mirror: string };
  name: string;
  controls: HomeserverControls;
  snapshot(): HomeserverSnapshot;
  close(): Promise<void>;
}

export async function startHomeserver(_options: HomeserverOptions = {}): Promise<HomeserverHandle> {
  throw new Error("not written yet");
}

/**
 * A Matrix home server for development and tests, with the part of the client-server API that the messenger uses. It validates
 * requests as real servers do, keeps its data in memory, and serves it on two loopback ports, the main one and a mirror. Its
 * `controls` inject faults.
 */
import { openServer, type LocalServer } from "../localServer.ts";
import { deactivate, endSessions } from "./accounts.ts";
import type { HomeserverControls, HomeserverSettings } from "./controls.ts";
import { Faults } from "./faults.ts";
import { fill } from "./fill.ts";
import { takePushes } from "./pushers.ts";
import { Responder } from "./server.ts";
import { Store } from "./store.ts";

export type { HomeserverControls } from "./controls.ts";

/** All data as plain JSON, to be passed to `startHomeserver` again. */
type HomeserverSnapshot = Record<string, unknown>;

export interface HomeserverOptions {
  /** Ports to listen on. Free ones are used by default, or if another program uses them. */
  port?: number;
  mirrorPort?: number;
  /** Server name in user ids, aliases and media addresses; "localhost:" and the port by default. A `state` has its own. */
  name?: string;
  /** The `snapshot()` of an earlier server. */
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

export async function startHomeserver(options: HomeserverOptions = {}): Promise<HomeserverHandle> {
  const settings: HomeserverSettings = {
    defaultRoomVersion: "11",
    stateAfter: true,
    openMedia: false,
    dropDontNotify: false,
    turn: true,
    oneTokenPerDevice: true,
    loginsPerMinute: 0,
    invitationsPerRoom: 0,
    maxUploadSize: 200 * 2 ** 20,
  };
  const faults = new Faults();
  const unknownRequests: string[] = [];
  const store = new Store(settings);
  if (options.state) store.restore(options.state);
  const responder = new Responder(store, faults, unknownRequests);
  const open = (port?: number) => openServer(port, (request, response) => void responder.serve(request, response));
  const ports = { main: await open(options.port), mirror: await open(options.mirrorPort) };
  /** Occupy the ports of stopped servers. Else another local network could take a port, and receive requests meant for this one. */
  const guards: { [port in keyof typeof ports]?: Promise<LocalServer> } = {};
  store.name ||= options.name ?? `localhost:${ports.main.port}`;

  const url = ({ port }: { port: number }) => `http://127.0.0.1:${port}`;
  return {
    urls: { main: url(ports.main), mirror: url(ports.mirror) },
    name: store.name,
    controls: {
      settings,
      unknownRequests,
      fail: (match, status, errcode, times) => faults.plan(match, { kind: "fail", status, errcode }, times),
      delay: (match, milliseconds, times) => faults.plan(match, { kind: "delay", milliseconds }, times),
      hang: (match, times) => faults.plan(match, { kind: "hang" }, times),
      dropAnswer: (match, times) => faults.plan(match, { kind: "dropAnswer" }, times),
      throttle: (match, throttling, times) => faults.plan(match, { kind: "throttle", ...throttling }, times),
      clearFaults: () => faults.clear(),
      forgetTransactions: () => store.rooms.forEach((room) => room.requests.clear()),
      expireTokens: (userId, deviceId) => endSessions(store, userId, deviceId),
      deactivate: (userId) => deactivate(store, userId),
      fill: (room, senders, count) => fill(store, room, senders, count),
      takePushes: (pushkey) => takePushes(store, pushkey),
      async stopPort(port) {
        await ports[port].stop();
        await (guards[port] ??= openServer(ports[port].port, (request) => request.socket.destroy()));
      },
      async startPort(port) {
        await (await guards[port])?.stop();
        delete guards[port];
        await ports[port].start();
      },
    },
    snapshot: () => store.snapshot(),
    async close() {
      for (const room of store.rooms.values()) for (const timer of room.typing.values()) clearTimeout(timer);
      await Promise.all(
        [ports.main, ports.mirror, guards.main, guards.mirror].map(async (server) => (await server)?.stop()),
      );
    },
  };
}

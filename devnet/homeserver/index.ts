/**
 * A Matrix home server for development and tests: the part of the client-server API that the messenger uses, over one
 * state in memory. It listens on loopback only, on two ports that show the same data. It is as strict as a server in
 * the field, and `controls` makes it misbehave.
 */
import { openServer, type LocalServer } from "../localServer.ts";
import { deactivate, endSessions } from "./accounts.ts";
import type { HomeserverControls, HomeserverSettings } from "./controls.ts";
import { Disturbances } from "./disturbances.ts";
import { fill } from "./fill.ts";
import { takePushes } from "./pushers.ts";
import { Responder } from "./server.ts";
import { World } from "./world.ts";

export type { HomeserverControls } from "./controls.ts";

/** The whole state as plain JSON. Only a home server reads it. */
type HomeserverSnapshot = Record<string, unknown>;

export interface HomeserverOptions {
  /** Ports to listen on; without them, or where somebody else has taken one, free ones. */
  port?: number;
  mirrorPort?: number;
  /** Server name in user ids, aliases and media addresses; without one, "localhost:" and the port. A `state` has its own. */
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
  const disturbances = new Disturbances();
  const unknownRequests: string[] = [];
  const world = new World(settings);
  if (options.state) world.restore(options.state);
  const responder = new Responder(world, disturbances, unknownRequests);
  const open = (port?: number) => openServer(port, (request, response) => void responder.serve(request, response));
  const ports = { main: await open(options.port), mirror: await open(options.mirrorPort) };
  /** While one is stopped, another network on this machine could take its port, and answer its people. */
  const guards: { [port in keyof typeof ports]?: Promise<LocalServer> } = {};
  world.name ||= options.name ?? `localhost:${ports.main.port}`;

  const url = ({ port }: { port: number }) => `http://127.0.0.1:${port}`;
  return {
    urls: { main: url(ports.main), mirror: url(ports.mirror) },
    name: world.name,
    controls: {
      settings,
      unknownRequests,
      fail: (match, status, errcode, times) => disturbances.plan(match, { kind: "fail", status, errcode }, times),
      delay: (match, milliseconds, times) => disturbances.plan(match, { kind: "delay", milliseconds }, times),
      hang: (match, times) => disturbances.plan(match, { kind: "hang" }, times),
      dropAnswer: (match, times) => disturbances.plan(match, { kind: "dropAnswer" }, times),
      line: (match, line, times) => disturbances.plan(match, { kind: "line", ...line }, times),
      calm: () => disturbances.clear(),
      forgetTransactions: () => world.rooms.forEach((room) => room.requests.clear()),
      expireTokens: (userId, deviceId) => endSessions(world, userId, deviceId),
      deactivate: (userId) => deactivate(world, userId),
      fill: (room, senders, count) => fill(world, room, senders, count),
      takePushes: (pushkey) => takePushes(world, pushkey),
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
    snapshot: () => world.snapshot(),
    async close() {
      for (const room of world.rooms.values()) for (const timer of room.typing.values()) clearTimeout(timer);
      await Promise.all(
        [ports.main, ports.mirror, guards.main, guards.mirror].map(async (server) => (await server)?.stop()),
      );
    },
  };
}

import type { Line } from "./line.ts";
import type { PushPayload } from "./pushers.ts";

/** Which requests a disturbance concerns: a text is looked for in "METHOD /path", an expression is tried on it. */
export type RequestMatch = string | RegExp;

type PortName = "main" | "mirror";

/** What a real server's owner decides. Each may be changed at any time. */
export interface HomeserverSettings {
  /** Room version of rooms created without one: "10", "11" or "12". */
  defaultRoomVersion: string;
  /** Whether a sync that asks for the state after the timeline gets it (`state_after`). */
  stateAfter: boolean;
  /** Whether media can be had without signing in, as on servers of before the protocol's version 1.11. */
  openMedia: boolean;
  /** Whether push rules lose the outdated action "dont_notify", as newer servers do. */
  dropDontNotify: boolean;
  /** Whether the server has TURN servers to offer; without them it answers 403. */
  turn: boolean;
  /** Whether a log-in ends the device's earlier log-ins, as the Matrix protocol wants and not every server does. */
  oneTokenPerDevice: boolean;
  /** Log-ins of one account within a minute before the server refuses more; 0 for any number. */
  loginsPerMinute: number;
  /** People whom a new room may invite at once before the server refuses; 0 for any number. */
  invitationsPerRoom: number;
  /** Largest upload in bytes. */
  maxUploadSize: number;
}

/** Disturbances for tests and for a person at the keyboard. `times` is how many matching requests are concerned. */
export interface HomeserverControls {
  settings: HomeserverSettings;
  /** Answers with an error and does nothing else. */
  fail(match: RequestMatch, status: number, errcode: string, times?: number): void;
  /** Waits before the request is handled. */
  delay(match: RequestMatch, milliseconds: number, times?: number): void;
  /** Never answers and does nothing. */
  hang(match: RequestMatch, times?: number): void;
  /** Handles the request, then cuts the connection in place of the answer. */
  dropAnswer(match: RequestMatch, times?: number): void;
  /** Takes the request's bytes and sends those of a file over a bad line. */
  line(match: RequestMatch, line: Line, times?: number): void;
  /** Forgets all disturbances above. */
  calm(): void;
  /** Makes the account's access tokens invalid: all, or those of one device. */
  expireTokens(userId: string, deviceId?: string): void;
  deactivate(userId: string): void;
  /**
   * Writes so many messages of all kinds in the names of people who have signed in once: into the room of that id, or into a
   * new group of that name, which then is some days old. Gives the room's id.
   */
  fill(room: string, senders: string[], count: number): string;
  /** What the push service has brought to the phone of that key since the last call, oldest first. */
  takePushes(pushkey: string): PushPayload[];
  /** Takes a repeated request for a new one from now on, as after a restart. */
  forgetTransactions(): void;
  /** Closes one port and its connections; the other goes on. */
  stopPort(port: PortName): Promise<void>;
  /** Opens the port again at its earlier address. */
  startPort(port: PortName): Promise<void>;
  /** Requests that the server does not know ("METHOD /path"), oldest first. */
  unknownRequests: string[];
}

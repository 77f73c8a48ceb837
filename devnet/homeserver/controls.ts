import type { Throttling } from "./throttle.ts";
import type { PushPayload } from "./pushers.ts";

/** Selects requests by "METHOD /path": a string must be a part of it, a regular expression must match it. */
export type RequestMatch = string | RegExp;

type PortName = "main" | "mirror";

/** Settings in which real servers differ. Each can be changed at any time. */
export interface HomeserverSettings {
  /** Room version of rooms created without one: "10", "11" or "12". */
  defaultRoomVersion: string;
  /** Whether syncs support the state after the timeline (`state_after`). */
  stateAfter: boolean;
  /** Whether media can be downloaded without an access token, as on servers before version 1.11 of the protocol. */
  openMedia: boolean;
  /** Whether the outdated action "dont_notify" is removed from push rules, as newer servers do. */
  dropDontNotify: boolean;
  /** Whether the server offers TURN servers. Otherwise it responds with 403. */
  turn: boolean;
  /** Whether a sign-in invalidates the device's earlier access tokens. The protocol requires it, but not all servers do it. */
  oneTokenPerDevice: boolean;
  /** Rate limit for the sign-ins of one account; 0 for none. */
  loginsPerMinute: number;
  /** The most users that can be invited when a room is created; 0 for no limit. */
  invitationsPerRoom: number;
  /** Largest upload in bytes. */
  maxUploadSize: number;
}

/** Controls of the home server for tests and developers. `times` is the number of matching requests that a fault affects. */
export interface HomeserverControls {
  settings: HomeserverSettings;
  /** Responds with an error, without handling the request. */
  fail(match: RequestMatch, status: number, errcode: string, times?: number): void;
  /** Waits before the request is handled. */
  delay(match: RequestMatch, milliseconds: number, times?: number): void;
  /** Never responds, and doesn't handle the request. */
  hang(match: RequestMatch, times?: number): void;
  /** Handles the request, then closes the connection without a response. */
  dropAnswer(match: RequestMatch, times?: number): void;
  /** Throttles or cuts off the request's body, and the response if it is a file. */
  throttle(match: RequestMatch, throttling: Throttling, times?: number): void;
  /** Ends all faults above. */
  clearFaults(): void;
  /** Makes the account's access tokens invalid: all, or those of one device. */
  expireTokens(userId: string, deviceId?: string): void;
  deactivate(userId: string): void;
  /**
   * Adds this many messages of all kinds to a room. `room` is its id, or the name of a new group, whose messages are then spread
   * over several days. The senders must have signed in before. Returns the room's id.
   */
  fill(room: string, senders: string[], count: number): string;
  /** Returns and removes the notifications for the phone with this push key, oldest first. */
  takePushes(pushkey: string): PushPayload[];
  /** Forgets the transaction ids, as after a restart: a repeated request then sends its message again. */
  forgetTransactions(): void;
  /** Closes one port and its connections. The other one stays open. */
  stopPort(port: PortName): Promise<void>;
  /** Opens the port again at the same address. */
  startPort(port: PortName): Promise<void>;
  /** Requests that the server doesn't support ("METHOD /path"), oldest first. */
  unknownRequests: string[];
}

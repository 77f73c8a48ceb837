/**
 * The ICE servers through which the two devices of a call connect: public STUN servers from the settings, and TURN
 * servers that the home server names.
 */
import type { MatrixClient } from "matrix-js-sdk";
import { MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { settings } from "#shared/config/settings";
import { sleep } from "#shared/lib/async/timeout";
import { torIsRequired } from "#shared/native/torChoice";

type Tier = "turn" | "stun" | "stunGlobal";

export interface IceServer {
  urls: string[];
  username: string;
  credential: string;
  _type: Tier;
}

/** The list is renewed this long before it expires. */
const REFRESH_BEFORE_MS = 600_000;
const MAX_VALIDITY_MS = 1_000_000_000;
const REFRESH_TIMEOUT_MS = 3000;
const SERVERS_PER_CALL: [Tier, number][] = [
  ["turn", 2],
  ["stun", 2],
  ["stunGlobal", 1],
];

/** Private in the library's types. */
interface VoipClient {
  turnServers: IceServer[];
  turnServersExpiry: number;
  checkTurnServersIntervalID?: ReturnType<typeof setInterval>;
}

const publicServers = (): IceServer[] =>
  (["stun", "stunGlobal"] as const).flatMap((_type) =>
    settings.stunServers[_type].map((urls) => ({ urls, username: "", credential: "", _type })),
  );

/**
 * Makes the client renew its list before the TURN credentials expire. A call waits up to `REFRESH_TIMEOUT_MS` for that.
 */
export function refreshIceServers(client: MatrixClient): void {
  const voip = client as unknown as VoipClient;
  let refreshing: Promise<boolean> | undefined;
  let timeout: Promise<boolean> | undefined;

  async function refresh(): Promise<boolean> {
    try {
      const { uris = [], username, password: credential, ttl } = await client.turnServer();
      const turn = uris.map((uri): IceServer => ({ urls: [uri], username, credential, _type: "turn" }));
      voip.turnServers = [...publicServers(), ...turn];
      voip.turnServersExpiry = Date.now() + Math.min((ttl || Infinity) * 1000, MAX_VALIDITY_MS);
      return true;
    } catch (error) {
      console.warn("[matrix-client] Failed to get TURN URIs:", error);
      if ((error as { httpStatus?: number }).httpStatus === 403) clearInterval(voip.checkTurnServersIntervalID);
      return false;
    }
  }

  client.checkTurnServers = async () => {
    if (!client.supportsVoip()) return undefined;
    const remaining = voip.turnServersExpiry - Date.now();
    if (remaining > REFRESH_BEFORE_MS) return true;
    if (remaining <= 0) voip.turnServers = publicServers();
    if (!refreshing) {
      refreshing = refresh().finally(() => (refreshing = undefined));
      timeout = sleep(REFRESH_TIMEOUT_MS).then(() => false);
    }
    return await Promise.race([refreshing, timeout!]);
  };
}

function seedOf(id: string): number {
  let hash = 0;
  for (let i = 0; i < id.length; i++) hash = (Math.imul(hash, 31) + id.charCodeAt(i)) | 0;
  return Math.abs(hash);
}

function shuffled<T>(list: T[], seed: number): T[] {
  const result = [...list];
  for (let last = result.length - 1; last >= 0; last--, seed++) {
    const value = Math.sin(seed) * 10_000;
    const random = value - Math.floor(value);
    const chosen = Math.floor(random * (last + 1));
    [result[last], result[chosen]] = [result[chosen], result[last]];
  }
  return result;
}

/** A few of the servers for one call. The id of the call is the seed, so that both sides pick the same. */
export function pickServersForId(servers: IceServer[], id: string): IceServer[] {
  const seed = seedOf(id);
  return SERVERS_PER_CALL.flatMap(([tier, count], i) =>
    shuffled(
      servers.filter(({ _type }) => _type === tier),
      seed + i,
    ).slice(0, count),
  );
}

/** Private in the library's types. */
interface CallInternals {
  client: MatrixClient;
  callId: string;
  turnServers: unknown[];
  /** Connects through TURN servers only, which hide the device's address from the other side. */
  forceTURN: boolean;
  createPeerConnection(): RTCPeerConnection;
}
const callPrototype = MatrixCall.prototype as unknown as CallInternals;
const { createPeerConnection } = callPrototype;
callPrototype.createPeerConnection = function () {
  const servers = pickServersForId(this.client.getTurnServers() as unknown as IceServer[], this.callId);
  this.forceTURN = torIsRequired();
  this.turnServers = servers.filter(({ _type }) => !this.forceTURN || _type === "turn");
  return createPeerConnection.call(this);
};

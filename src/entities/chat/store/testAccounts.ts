/**
 * Accounts with a real client, home server and database, for tests in Node. Each device has its own client: code that starts
 * inside `device.run` uses that one, also after an `await`.
 */
import { server, until } from "#entities/chat/matrix/testServer";
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { expect, vi } from "vitest";
import type { MemberKeys } from "#entities/chat/crypto/index";
import type * as Matrix from "#entities/chat/matrix/index";
import type { ChatState } from "./state";

/** Holds the client of the device whose code is running. */
const currentClient = await vi.hoisted(async () => {
  const { AsyncLocalStorage } = await import("node:async_hooks");
  return new AsyncLocalStorage<Matrix.MatrixClientService>();
});
vi.mock("#entities/chat/matrix/index", async (original) => ({
  ...(await original<typeof Matrix>()),
  getMatrixClientService: () => currentClient.getStore(),
}));

const { effectScope } = await import("vue");
const { MatrixClientService } = await import("#entities/chat/matrix/clientService");
const { MatrixKit } = await import("#entities/chat/matrix/index");
const { Hcrypto } = await import("#entities/chat/crypto/index");
const { ChatDbKit } = await import("#entities/chat/kit/index");
const { hexEncodeName } = await import("#entities/platform/hexName");
const account = await import("./account");
const { bindAccountKeys } = await import("./rooms/pinnedAndMutedRooms");
const { createChatState } = await import("./state");
const { watchSortedRooms } = await import("./rooms/sortedRooms");
const { watchStoredRooms } = await import("./rooms/mirrorStoredRooms");
const { expectedMembers } = await import("./members/groupInvitations");
const { ensureRoomCrypto } = await import("./ensureRoomCrypto");
const { listenToClient } = await import("./events/listenToClient");
const { createTimeline } = await import("./conversation/timeline");

let accountCount = 0;
const LETTERS = "abcdefghijkmnopqrstuvwxyz";
const twoLetters = (n: number) => `${LETTERS[n % LETTERS.length]}${LETTERS[Math.floor(n / LETTERS.length)]}`;

/** A new chain address. Its first letters decide the alias of one-to-one rooms; the last ones make it unique. */
export const newAddress = (start = `P${twoLetters(accountCount)}`) =>
  `${start.padEnd(8, "x").padEnd(32, "z")}${twoLetters(accountCount++)}`;

/** The `close` functions of the devices that are open. */
const closeFunctions = new Set<() => Promise<void>>();

/** Closes all devices, and ends the faults of the home server. */
export async function endAll(): Promise<void> {
  await Promise.all([...closeFunctions].map((close) => close()));
  server.controls.clearFaults();
}

/** The keys in the accounts' profiles, by hex name. */
const published = new Map<string, MemberKeys>();

const keysOf = (id: string): MemberKeys => published.get(id) ?? { id, keys: [] };

function encryptionOf(address: string, keySeed: string, matrixKit: Matrix.MatrixKit, state: ChatState) {
  const id = hexEncodeName(address);
  const secrets = Array.from({ length: 12 }, (_, n) => sha256(utf8ToBytes(`${address}${keySeed} ${n}`)));
  const pairs = secrets.map((privateKey) => ({ privateKey, publicKey: secp256k1.getPublicKey(privateKey) }));
  const keys = pairs.map(({ publicKey }) => bytesToHex(publicKey));
  published.set(id, { id, keys, source: { id: published.get(id)?.source?.id ?? published.size + 1 } });
  const hcrypto = new Hcrypto();
  hcrypto.init({
    userinfo: { id, keys },
    private: pairs.map((pair, n) => ({ pair, public: keys[n], private: pair.privateKey })),
  });
  hcrypto.setHelpers({
    getUsersInfo: async (ids) => ids.map(keysOf),
    isTetatetChat: (room) => matrixKit.isTetatetChat(room),
    expectedMembers: (roomId) => expectedMembers(state, roomId),
  });
  return hcrypto;
}

/**
 * `device` names the database, so that one account can have several devices. Another `keySeed` gives it other keys.
 * `offline` opens the database only.
 */
export async function signIn({ address = newAddress(), device = "", keySeed = "", offline = false } = {}) {
  const client = new MatrixClientService();
  const run = <T>(work: () => T): T => currentClient.run(client, work);
  /** The names in other people's profiles, by address. */
  const names = new Map<string, string>();
  const profiles = {
    getUser: (who: string) => {
      const name = names.get(who);
      return name ? { address: who, name, image: "", about: "", site: "", language: "" } : undefined;
    },
    hasNoProfile: () => false,
    enqueueProfiles: () => {},
  };
  const closing = new AbortController();
  const state = createChatState(profiles, client, closing.signal);
  const scope = effectScope();
  const kit = run(() => new ChatDbKit(address + device, (roomId) => run(() => ensureRoomCrypto(state, roomId))));
  /** Like closing the page: stored data stays. */
  const close = async () => {
    closeFunctions.delete(close);
    client.destroy();
    scope.stop();
    state.timers.end();
    closing.abort();
    await kit.dispose();
    kit.db.close();
  };
  closeFunctions.add(close);
  const timeline = run(() =>
    scope.run(() => {
      watchSortedRooms(state);
      watchStoredRooms(state);
      return createTimeline(state);
    })!,
  );
  await run(async () => {
    bindAccountKeys(state, address);
    account.setChatDbKit(state, kit);
    if (offline) return;
    const matrixKit = new MatrixKit(client);
    const hcrypto = encryptionOf(address, keySeed, matrixKit, state);
    account.setHelpers(state, matrixKit, hcrypto);
    listenToClient(state);
    client.setCredentials({ username: hexEncodeName(address), password: address, address });
    await client.init();
    expect(client.error).toBe(false);
    await until(() => state.initialSyncStatus.value === "ready");
  });
  /** The messages shown in the open conversation. */
  const shown = () => timeline.messages;
  /** The names of the rooms in the chat list, from the top. */
  const listed = () => state.rooms.sortedRooms.value.map(({ name }) => name);
  const membershipOf = (roomId: string) => client.getRoom(roomId)?.getMyMembership();
  /** Sends an encrypted text, as the outbox does. */
  const say = (roomId: string, text: string, transactionId?: string) =>
    run(async () => {
      const crypto = await ensureRoomCrypto(state, roomId);
      return client.sendEncryptedText(roomId, await crypto!.encryptEvent(text), transactionId);
    });
  return {
    address,
    client,
    state,
    kit,
    timeline,
    run,
    names,
    listed,
    shown,
    membershipOf,
    say,
    close,
    userId: client.getUserId() ?? "",
  };
}

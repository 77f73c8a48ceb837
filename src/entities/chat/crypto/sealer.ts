import type { Room } from "matrix-js-sdk";
import { accountHexId, base64Text } from "#shared/lib/chatIdentifiers";
import { runCrypto } from "./bridge";
import { RoomMembers } from "./members";
import type { CryptoSession, MemberKeys, RawEvent, SealedText, SealedTexts } from "./types";

/** Stands for the chain's height where the keys of a room must not change with it. */
const FIXED_BLOCK = 10;
/** Keys that no longer fit are asked for anew at most this often. */
const RELOAD_MS = 60_000;

export interface Recipients {
  /** The own account included. */
  users: MemberKeys[];
  block: number;
}

/** What is sealed, as it stands in an event. */
export interface SealedBody {
  body: string;
  sender: string;
  block: unknown;
  version: unknown;
  /** The error when nothing in the body is for this account. */
  notForMe: string;
}

/** Seals a text for each person in a room, and opens what others sealed. */
export class RoomSealer {
  readonly members: RoomMembers;

  constructor(
    roomId: string,
    private readonly session: CryptoSession,
  ) {
    this.members = new RoomMembers(roomId, session);
  }

  get myId(): string {
    if (!this.session.user) throw new Error("userinfo");
    return this.session.user.userinfo.id;
  }

  async recipients(room: Room): Promise<Recipients> {
    const isDirect = !!this.session.helpers?.isTetatetChat(room);
    const ids = this.members.present(room, isDirect);
    await this.members.load(ids);
    const missing = ids.filter((id) => !this.members.hasKeys(id)).map((id) => id.slice(0, 10));
    if (missing.length) console.warn(`[hcrypto] ${missing.length} member(s) missing encryption keys:`, missing);
    return {
      users: this.members.participants(ids, 2),
      block: isDirect ? this.session.currentblock.height : FIXED_BLOCK,
    };
  }

  /** The base64 text of what is sealed for each of the others. */
  async seal(text: string, { users, block }: Recipients): Promise<string> {
    const others = users.filter(({ id }) => id !== this.myId);
    if (!users.length) throw new Error("No recipients with published keys — refusing to encrypt empty body");
    // Readers take the sender into account, so without own keys nobody could open it.
    if (!others.length || others.length === users.length) throw new Error("emptykey");
    const entries = others.map(async ({ id }): Promise<[string, SealedText]> => {
      const request = this.#pairRequest(users, id, block);
      return [id, await runCrypto(() => ({ type: "encrypt", text, ...request }))];
    });
    return base64Text.encode(JSON.stringify(Object.fromEntries(await Promise.all(entries))));
  }

  async open({ body, sender, block, version, notForMe }: SealedBody): Promise<string> {
    const entries = parseSealedTexts(body);
    const me = this.myId;
    // The own texts are read from the first of the others' entries: the key is the same for both sides.
    const peer = sender === me ? Object.keys(entries).find((id) => id !== me) : sender;
    const encData = peer && entries[sender === me ? peer : me];
    if (!encData) throw new Error(notForMe);

    const ids = new Set([...Object.keys(entries), sender]);
    const participants = () => {
      const users = this.members.participants(ids, Number(version) || 1);
      if (users.length < ids.size) throw new Error("emptykey"); // may come later
      return users;
    };
    const openFor = (users: MemberKeys[]) => {
      const request = this.#pairRequest(users, peer, Number(block));
      return runCrypto(() => ({ type: "decrypt", encData, ...request }));
    };

    await this.members.load(ids);
    const users = participants();
    try {
      return await openFor(users);
    } catch (error) {
      if (!isSealBroken(error)) throw error;
      // Somebody may have published other keys since these were loaded.
      await this.members.load(ids, { force: true, minAgeMs: RELOAD_MS });
      const reloaded = participants();
      if (reloaded.every((user, i) => user === users[i])) throw error;
      return await openFor(reloaded);
    }
  }

  /** The key text of a file, from its message, or of a group, from its key event. */
  async openKey(event: RawEvent): Promise<string> {
    const content = event.content ?? {};
    const secrets = content.keys ? content : (content.info?.secrets ?? content.secrets ?? content.pbody?.secrets);
    if (!secrets?.keys || !secrets.block) throw new Error("Missing secrets or block");
    return await this.open({
      body: String(secrets.keys),
      sender: accountHexId(event.sender ?? ""),
      block: secrets.block,
      version: secrets.version ?? secrets.v,
      notForMe: "emptyforme",
    });
  }

  #pairRequest(users: MemberKeys[], targetUserId: string, block: number) {
    return {
      users: users.map(({ id, keys }) => ({ id, keys })),
      myId: this.myId,
      privateKeys: this.session.privateKeys,
      targetUserId,
      block,
    };
  }
}

/** Sealed under other keys, or damaged: trying again with the same keys is of no use. */
export const isSealBroken = (error: unknown) => error instanceof Error && error.message.startsWith("AES-SIV");

function parseSealedTexts(body: string): SealedTexts {
  let json: string;
  try {
    json = base64Text.decode(body);
  } catch (error) {
    throw new Error(`Invalid Base64 in body: ${(error as Error).message}`, { cause: error });
  }
  if (!json.startsWith("{")) throw new Error("Not hcrypto format (body is not JSON)");
  let entries: Record<string, Partial<SealedText> | null>;
  try {
    entries = JSON.parse(json);
  } catch (error) {
    throw new Error(`Not hcrypto format (JSON parse failed): ${(error as Error).message}`, { cause: error });
  }
  const valid = Object.entries(entries).filter(([, entry]) => typeof entry?.encrypted === "string" && entry.nonce);
  if (!valid.length) throw new Error("Empty encrypted body — sender may lack encryption keys");
  return Object.fromEntries(valid) as SealedTexts;
}

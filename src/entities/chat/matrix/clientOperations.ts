import {
  ConditionKind,
  type Direction,
  MatrixError,
  MediaPrefix,
  type ICreateRoomOpts,
  Method,
  PushRuleActionName,
  PushRuleKind,
  RelationType,
  type IPushRule,
  type IRoomEvent,
  type IStateEvent,
  type MatrixClient,
  type MatrixEvent,
  type Room,
} from "matrix-js-sdk";
import { matrixId, matrixIdLocalPart } from "#shared/lib/chatIdentifiers";
import { torIsOn } from "#shared/native/tor";
import { nativeUploadFor } from "./nativeUpload";
import { sendRoomEvent } from "./sendEvent";
import { ACCOUNT_DATA_TYPES } from "./syncFilter";
import type { MediaUploadEndpoint, SyncStateName, UploadProgress, UrlPreview } from "./types";

type Content = Record<string, unknown>;
type RoomEvent = IRoomEvent | IStateEvent;

interface ContextAnswer {
  event: RoomEvent;
  events_before?: RoomEvent[];
  events_after?: RoomEvent[];
  start?: string;
  end?: string;
}

export interface EventContext extends Pick<ContextAnswer, "start" | "end"> {
  events: RoomEvent[];
}

/** The library knows the standard's event types only; ours go through here. */
interface UntypedClient {
  sendStateEvent(roomId: string, type: string, content: object, stateKey: string): Promise<{ event_id: string }>;
  setAccountData(type: string, content: object): Promise<unknown>;
  setAccountDataRaw(type: string, content: object): Promise<unknown>;
  setRoomAccountData(roomId: string, type: string, content: object): Promise<unknown>;
  getAccountData(type: string): MatrixEvent | undefined;
}
const untyped = (client: MatrixClient) => client as unknown as UntypedClient;

/**
 * What the application asks of a running client. Operations that change something fail with "Client not initialized" when
 * there is none; those that read answer with nothing.
 */
export class ClientOperations {
  /** Replaced whenever the connection moves to another home server: do not keep it. */
  client: MatrixClient | null = null;
  baseUrl = "";
  /** The last change of what must not be changed twice at once. */
  private readonly turns = new Map<string, Promise<unknown>>();

  protected get running(): MatrixClient {
    if (!this.client) throw new Error("Client not initialized");
    return this.client;
  }

  // Sending. With a transaction id, a repeated call gives the event of the first one.

  sendText(roomId: string, text: string, transactionId?: string): Promise<string> {
    return this.sendEncryptedText(roomId, { msgtype: "m.text", body: text }, transactionId);
  }

  /** Sends the content as it is: encrypting it is the caller's work. */
  async sendEncryptedText(roomId: string, content: Content, transactionId?: string): Promise<string> {
    return await sendRoomEvent(this.running, roomId, "m.room.message", content, transactionId);
  }

  async sendReaction(roomId: string, eventId: string, key: string, transactionId?: string): Promise<string> {
    const content = { "m.relates_to": { rel_type: "m.annotation", event_id: eventId, key } };
    return await sendRoomEvent(this.running, roomId, "m.reaction", content, transactionId);
  }

  async sendPollStart(roomId: string, content: Content, transactionId?: string): Promise<string> {
    return await sendRoomEvent(this.running, roomId, "org.matrix.msc3381.poll.start", content, transactionId);
  }

  async sendPollResponse(roomId: string, content: Content, transactionId?: string): Promise<string> {
    return await sendRoomEvent(this.running, roomId, "org.matrix.msc3381.poll.response", content, transactionId);
  }

  async sendPollEnd(roomId: string, content: Content, transactionId?: string): Promise<string> {
    return await sendRoomEvent(this.running, roomId, "org.matrix.msc3381.poll.end", content, transactionId);
  }

  async redactEvent(roomId: string, eventId: string, reason?: string): Promise<{ event_id: string }> {
    const transactionId = `m${Date.now()}.${Math.floor(Math.random() * 100)}`;
    const path = `/rooms/${[roomId, "redact", eventId, transactionId].map(encodeURIComponent).join("/")}`;
    return await this.running.http.authedRequest(Method.Put, path, undefined, reason ? { reason } : {});
  }

  async sendStateEvent(roomId: string, type: string, content: Content, stateKey = ""): Promise<{ event_id: string }> {
    return await untyped(this.running).sendStateEvent(roomId, type, content, stateKey);
  }

  /** The end is told through the same client, which may have been stopped because the account was left. */
  private typingClient?: MatrixClient | null;

  async setTyping(roomId: string, typing: boolean): Promise<void> {
    if (typing) this.typingClient = this.client;
    const client = this.typingClient;
    const path = `/rooms/${[roomId, "typing", client?.getUserId() ?? ""].map(encodeURIComponent).join("/")}`;
    const content = typing ? { typing, timeout: 20_000 } : { typing };
    try {
      // the end is told even while the page closes, which the library's own way does not do
      await client?.http.authedRequest(Method.Put, path, undefined, content, { keepAlive: !typing });
    } catch (error) {
      console.warn("[matrix-client] setTyping error:", error);
    }
  }

  /** Moves the fully-read marker and the public receipt to the event; false when that did not succeed. */
  async sendReadReceipt(roomId: string, eventId: string): Promise<boolean> {
    if (!this.client) return false;
    try {
      await this.client.setRoomReadMarkersHttpRequest(roomId, eventId, eventId);
      return true;
    } catch (error) {
      console.warn("[matrix-client] sendReadReceipt error:", error);
      return false;
    }
  }

  // Media. Addresses name the home server in use; it has to serve them without a token.

  async getMediaUploadEndpoint(fileName?: string): Promise<MediaUploadEndpoint> {
    const token = this.running.getAccessToken();
    if (!token) throw new Error("No access token");
    const query = fileName ? `?${new URLSearchParams({ filename: fileName })}` : "";
    return { url: `${this.baseUrl}/_matrix/media/v3/upload${query}`, authorization: `Bearer ${token}` };
  }

  /** Resolves to the address from which the file can be downloaded. */
  async uploadContent(
    file: Blob,
    onProgress?: (progress: UploadProgress) => void,
    signal?: AbortSignal,
  ): Promise<string> {
    const native = this.running && nativeUploadFor(file.size);
    if (native) {
      const mimeType = file.type || "application/octet-stream";
      const getUploadEndpoint = () => this.getMediaUploadEndpoint();
      const mxc = await native.upload({ blob: file, mimeType, getUploadEndpoint, onProgress, signal });
      return this.mxcToHttp(mxc) ?? mxc;
    }
    const mxc = await this.upload(file, onProgress, signal);
    return this.mxcToHttp(mxc) ?? mxc;
  }

  /** Resolves to the mxc address. */
  private async upload(
    file: Blob,
    progressHandler?: (progress: UploadProgress) => void,
    signal?: AbortSignal,
  ): Promise<string> {
    const client = this.running;
    if (torIsOn()) {
      // what passes a service worker reports no progress, and the library's own upload gives up after 30 s without any
      const headers = { "Content-Type": file.type || "application/octet-stream" };
      const options = { prefix: MediaPrefix.V3, headers, localTimeoutMs: WORKER_LIMIT_MS, abortSignal: signal };
      const upload = client.http.authedRequest<{ content_uri: string }>(Method.Post, "/upload", {}, file, options);
      return (await upload).content_uri;
    }
    const abortController = new AbortController();
    const abort = () => abortController.abort();
    if (signal?.aborted) abort();
    signal?.addEventListener("abort", abort);
    try {
      return (await client.uploadContent(file, { progressHandler, abortController })).content_uri;
    } finally {
      signal?.removeEventListener("abort", abort);
    }
  }

  /** The size in bytes of the largest file that the server takes, when it tells. */
  async getUploadLimit(): Promise<number | undefined> {
    return (await this.running.getMediaConfig())["m.upload.size"];
  }

  async uploadContentMxc(file: Blob): Promise<string> {
    return await this.upload(file);
  }

  mxcToHttp(mxc: string): string | null {
    return this.client?.mxcUrlToHttp(mxc) || null;
  }

  mxcToThumbnail(mxc: string, width: number, height: number, method = "scale"): string | null {
    return this.client?.mxcUrlToHttp(mxc, width, height, method, true) || null;
  }

  /** What the server finds at a web address: null when it finds nothing, an error when it could not be asked. */
  async getUrlPreview(url: string): Promise<UrlPreview | null> {
    try {
      const answer = await this.running.getUrlPreview(url.split("#", 1)[0], Date.now());
      const text = (name: string) => (typeof answer[name] === "string" ? answer[name] : undefined);
      const size = (name: string) => Number(answer[name]) || undefined;
      return {
        siteName: text("og:site_name"),
        title: text("og:title"),
        description: text("og:description"),
        imageUrl: this.mxcToHttp(text("og:image") ?? "") ?? undefined,
        imageWidth: size("og:image:width"),
        imageHeight: size("og:image:height"),
      };
    } catch (error) {
      if (!(error instanceof MatrixError) || error.isRateLimitError()) throw error;
      console.warn("[matrix-client] getUrlPreview error:", error);
      return null;
    }
  }

  // Rooms and their events

  getRooms(): Room[] {
    return this.client?.getRooms() ?? [];
  }

  getRoom(roomId: string): Room | null {
    return this.client?.getRoom(roomId) ?? null;
  }

  getSyncState(): SyncStateName | null {
    return this.client?.getSyncState() ?? null;
  }

  /** The server has answered a sync: what the client knows is more than its stored state. */
  isUpToDate(): boolean {
    const state = this.getSyncState();
    return (state === "PREPARED" || state === "SYNCING") && !this.client?.getSyncStateData()?.fromCache;
  }

  /** Loads older events into the room's live timeline. */
  async scrollback(roomId: string, limit = 50): Promise<void> {
    const room = this.getRoom(roomId);
    if (!room) return;
    try {
      await this.client?.scrollback(room, limit);
    } catch (error) {
      console.warn("[matrix-client] scrollback error:", error);
    }
  }

  /**
   * A page of a room's history: newest event first and from its end, or forwards. Unlike `scrollback` it leaves the room's
   * timeline alone, so a long history costs no memory. `end` leads to the next page; there is none after the last event.
   */
  async fetchHistory(
    roomId: string,
    from?: string,
    limit = 50,
    direction: `${Direction}` = "b",
  ): Promise<{ events: RoomEvent[]; end?: string }> {
    const page = await this.running.createMessagesRequest(roomId, from ?? null, limit, direction as Direction);
    return { events: page.chunk, end: page.chunk.length ? page.end : undefined };
  }

  /**
   * What a lost answer would have told. A server forgets transaction ids, mostly within the hour, and what was said since may
   * have pushed the event out of the client's timeline.
   */
  async findSentEvent(roomId: string, transactionId: string): Promise<string | undefined> {
    const client = this.running;
    const path = `/rooms/${encodeURIComponent(roomId)}/messages`;
    const filter = JSON.stringify({ senders: [client.getUserId()] });
    const page = await client.http.authedRequest<{ chunk: RoomEvent[] }>(Method.Get, path, {
      dir: "b",
      limit: "100",
      filter,
    });
    return page.chunk.find((event) => event.unsigned?.transaction_id === transactionId)?.event_id;
  }

  /** The raw event, as the server has it. */
  async fetchRoomEvent(roomId: string, eventId: string): Promise<Content | null> {
    try {
      return ((await this.client?.fetchRoomEvent(roomId, eventId)) as Content | undefined) ?? null;
    } catch (error) {
      console.warn("[matrix-client] fetchRoomEvent error:", error);
      return null;
    }
  }

  /** All edits of a message, also those that later ones replaced. */
  async fetchEditIds(roomId: string, eventId: string): Promise<string[]> {
    const editIds: string[] = [];
    let from: string | undefined;
    do {
      const page = await this.running.fetchRelations(roomId, eventId, RelationType.Replace, null, { from });
      editIds.push(...page.chunk.map((event) => event.event_id));
      from = page.next_batch ?? undefined;
    } while (from);
    return editIds;
  }

  /**
   * The event with up to half the limit on each side, oldest first, and where the history goes on before and after them. Fails
   * when the server does not know the event or cannot be asked.
   */
  async fetchEventContext(roomId: string, eventId: string, limit = 50): Promise<EventContext> {
    const path = `/rooms/${[roomId, "context", eventId].map(encodeURIComponent).join("/")}`;
    const answer = await this.running.http.authedRequest<ContextAnswer>(Method.Get, path, { limit: `${limit}` });
    const { events_before: before = [], event, events_after: after = [], start, end } = answer;
    return { events: [...before.reverse(), event, ...after], start, end };
  }

  /** Rooms get version 11: ids of later versions have no server name, and their creators have no power level. */
  async createRoom(request: ICreateRoomOpts): Promise<{ room_id: string }> {
    return await this.running.createRoom({ room_version: "11", ...request });
  }

  async joinRoom(roomIdOrAlias: string): Promise<Room> {
    return await this.running.joinRoom(roomIdOrAlias);
  }

  async invite(roomId: string, userId: string): Promise<void> {
    await this.running.invite(roomId, userId);
  }

  async kick(roomId: string, userId: string, reason?: string): Promise<void> {
    await this.running.kick(roomId, userId, reason);
  }

  async ban(roomId: string, userId: string, reason?: string): Promise<void> {
    await this.running.ban(roomId, userId, reason);
  }

  async unban(roomId: string, userId: string): Promise<void> {
    await this.running.unban(roomId, userId);
  }

  async leaveRoom(roomId: string): Promise<void> {
    await this.running.leave(roomId);
  }

  async forgetRoom(roomId: string): Promise<void> {
    await this.running.forget(roomId, true);
  }

  async setRoomTopic(roomId: string, topic: string): Promise<void> {
    await this.running.setRoomTopic(roomId, topic);
  }

  /** Each change builds on the levels that the server has, one after the other: else the second would undo the first. */
  setPowerLevel(roomId: string, userId: string, level: number): Promise<void> {
    return this.inTurn(roomId, async () => {
      const levels = await this.running.getStateEvent(roomId, "m.room.power_levels", "");
      const users = { ...levels.users, [userId]: level };
      await this.sendStateEvent(roomId, "m.room.power_levels", { ...levels, users });
    });
  }

  private inTurn(what: string, work: () => Promise<void>): Promise<void> {
    const turn = (this.turns.get(what) ?? Promise.resolve()).then(work);
    const end = turn.catch(() => {}).finally(() => this.turns.get(what) === end && this.turns.delete(what));
    this.turns.set(what, end);
    return turn;
  }

  async getRoomIdForAlias(alias: string): Promise<string | null> {
    return (await this.client?.getRoomIdForAlias(alias).catch(() => null))?.room_id ?? null;
  }

  async deleteAlias(alias: string): Promise<boolean> {
    if (!this.client) return false;
    return await this.client.deleteAlias(alias).then(
      () => true,
      () => false,
    );
  }

  // The account and other users

  getUserId(): string | null {
    return this.client?.getUserId() ?? null;
  }

  matrixId(localPart: string, serverName?: string): string {
    return matrixId(localPart, serverName);
  }

  /** Takes a user id or its local part alone. A user of the same name on another server is somebody else. */
  isMe(userId: string): boolean {
    const own = this.getUserId();
    return own !== null && (userId === own || userId === matrixIdLocalPart(own));
  }

  getIgnoredMatrixUserIds(): string[] {
    try {
      return this.client?.getIgnoredUsers() ?? [];
    } catch {
      return [];
    }
  }

  isMatrixUserIgnored(userId: string): boolean {
    return this.getIgnoredMatrixUserIds().includes(userId);
  }

  /** Builds on the server's list: another device may have changed it. */
  setIgnored(userId: string, isIgnored: boolean): Promise<void> {
    return this.inTurn(IGNORED, async () => {
      const path = `/user/${encodeURIComponent(this.getUserId() ?? "")}/account_data/${IGNORED}`;
      const list = await this.running.http.authedRequest<Content>(Method.Get, path).catch((error: unknown): Content => {
        if (error instanceof MatrixError && error.httpStatus === 404) return {};
        throw error;
      });
      const { [userId]: _, ...others } = (list.ignored_users ?? {}) as Content;
      await this.setAccountData(IGNORED, { ...list, ignored_users: isIgnored ? { ...others, [userId]: {} } : others });
    });
  }

  async searchUserDirectory(term: string, limit = 20) {
    const answer = await this.running.searchUserDirectory({ term, limit });
    return { limited: answer.limited, results: answer.results ?? [] };
  }

  async setDisplayName(name: string): Promise<void> {
    await this.running.setDisplayName(name);
  }

  async uploadAvatar(image: Blob): Promise<string> {
    return await this.upload(image);
  }

  async setAvatarMxc(mxc: string): Promise<void> {
    await this.running.setAvatarUrl(mxc);
  }

  /** Resolves when the client's own copy has the new content, where the sync brings that type at all. */
  async setAccountData(type: string, content: Content): Promise<void> {
    const client = untyped(this.running);
    if (ACCOUNT_DATA_TYPES.includes(type)) await client.setAccountData(type, content);
    else await client.setAccountDataRaw(type, content);
  }

  getAccountData(type: string): Content | null {
    return (this.client && untyped(this.client).getAccountData(type)?.getContent()) ?? null;
  }

  async setRoomAccountData(roomId: string, type: string, content: Content): Promise<void> {
    await untyped(this.running).setRoomAccountData(roomId, type, content);
  }

  getRoomAccountData(roomId: string, type: string): Content | null {
    return this.getRoom(roomId)?.getAccountData(type)?.getContent() ?? null;
  }

  /** Rooms muted on the server, by this device or another. Asks the server: the sync does not bring push rules. */
  async getMutedRoomIds(): Promise<string[]> {
    const rules = await this.running.getPushRules();
    return (rules.global.room ?? []).filter(isMuteRule).map((rule) => rule.rule_id);
  }

  /** By itself a server counts no poll as unread. */
  async countPollsAsUnread(): Promise<void> {
    const { global } = await this.running.getPushRules();
    if (global.underride?.some((rule) => rule.rule_id === POLL_RULE)) return;
    await this.running.addPushRule("global", PushRuleKind.Underride, POLL_RULE, {
      conditions: [{ kind: ConditionKind.EventMatch, key: "type", pattern: "org.matrix.msc3381.poll.start" }],
      actions: [PushRuleActionName.Notify],
    });
  }

  async setRoomMuted(roomId: string, muted: boolean): Promise<void> {
    const client = this.running;
    if (muted) await client.addPushRule("global", PushRuleKind.RoomSpecific, roomId, { actions: [] });
    else if ((await this.getMutedRoomIds()).includes(roomId))
      await client.deletePushRule("global", PushRuleKind.RoomSpecific, roomId);
  }
}

/** The web view gives up on a service worker then. */
const WORKER_LIMIT_MS = 300_000;
const IGNORED = "m.ignored_user_list";
const POLL_RULE = "m.merelin.poll";

/** Newer servers drop the outdated action "dont_notify", so a rule that does not notify mutes. */
const isMuteRule = (rule: IPushRule) => rule.enabled && !rule.actions.includes(PushRuleActionName.Notify);

import {
  type Direction,
  type ICreateRoomOpts,
  type IRoomEvent,
  type IStateEvent,
  type MatrixClient,
  MatrixError,
  Method,
  RelationType,
  type Room,
} from "matrix-js-sdk";
import { AccountOperations } from "./accountOperations";
import { untyped, type Content } from "./runningClient";
import { sendRoomEvent } from "./sendEvent";
import type { SyncStateName } from "./types";

type RoomEvent = IRoomEvent | IStateEvent;

interface ContextAnswer {
  event?: RoomEvent;
  events_before?: RoomEvent[];
  events_after?: RoomEvent[];
  start?: string;
  end?: string;
}

interface Page {
  chunk: RoomEvent[];
  start?: string;
  end?: string;
}

/** An empty page is not the end: all of its events may be hidden from this account. Some servers name the same place for ever. */
const nextPlace = ({ start, end }: Page) => (end === start ? undefined : end);

export interface EventContext extends Pick<ContextAnswer, "start" | "end"> {
  events: RoomEvent[];
}

/**
 * What the application asks of a running client. Operations that change something fail with "Client not initialized" when
 * there is none; those that read answer with nothing.
 */
export class ClientOperations extends AccountOperations {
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
    return (state === "PREPARED" || state === "SYNCING") && !this.isStarting();
  }

  /** No server has answered yet: what was said since the client's state was stored is still to come, all at once. */
  isStarting(): boolean {
    return !!this.client?.getSyncStateData()?.fromCache;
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
    for (let place = from; ;) {
      const page = await this.running.createMessagesRequest(roomId, place ?? null, limit, direction as Direction);
      // many servers name a place before a room's creation, too
      const isBeginning = direction === "b" && page.chunk.some(({ type }) => type === "m.room.create");
      place = isBeginning ? undefined : nextPlace(page);
      if (page.chunk.length || !place) return { events: page.chunk, end: place };
    }
  }

  /**
   * What a lost answer would have told. A server forgets transaction ids, mostly within the hour, and what was said since may
   * have pushed the event out of the client's timeline. Looks back to the time `since`.
   */
  async findSentEvent(roomId: string, transactionId: string, since: number): Promise<string | undefined> {
    for await (const event of this.eventsFrom(this.running.getUserId()!, roomId)) {
      if (event.unsigned?.transaction_id === transactionId) return event.event_id;
      if (event.origin_server_ts < since) return undefined;
    }
    return undefined;
  }

  /** What one person has sent to a room, or anybody, the newest first. */
  async *eventsFrom(userId: string | undefined, roomId: string, type?: string): AsyncGenerator<RoomEvent> {
    const client = this.running;
    const path = `/rooms/${encodeURIComponent(roomId)}/messages`;
    const filter = JSON.stringify({ ...(userId && { senders: [userId] }), ...(type && { types: [type] }) });
    let from: string | undefined;
    do {
      const query = { dir: "b", limit: "100", filter, from };
      const page = await client.http.authedRequest<Page>(Method.Get, path, query);
      yield* page.chunk;
      from = nextPlace(page);
    } while (from);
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
    return { events: [...before.reverse(), ...(event ? [event] : []), ...after], start, end };
  }

  /**
   * Rooms get version 11: ids of later versions have no server name, and their creators have no power level. A server that
   * doesn't know it yet chooses one that it knows.
   */
  async createRoom(request: ICreateRoomOpts): Promise<{ room_id: string }> {
    try {
      return await this.running.createRoom({ room_version: "11", ...request });
    } catch (error) {
      if (!(error instanceof MatrixError && error.errcode === "M_UNSUPPORTED_ROOM_VERSION")) throw error;
      return await this.running.createRoom(request);
    }
  }

  /** An invitation counts as accepted from then on, however late the sync tells of it. */
  async joinRoom(roomIdOrAlias: string): Promise<Room> {
    const room = await this.running.joinRoom(roomIdOrAlias);
    const known = this.getRoom(room.roomId);
    if (known?.getMyMembership() === "invite") known.updateMyMembership("join");
    return room;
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

  /**
   * The client no longer knows the room then, however late the sync tells of the end. It keeps an invitation back that was
   * quicker than the answer.
   */
  private async end(roomId: string, request: () => Promise<unknown>): Promise<void> {
    const { store } = this.running;
    const ownEntry = () => this.getRoom(roomId)?.getMember(this.getUserId()!)?.events.member;
    const before = ownEntry();
    await request();
    if (ownEntry() === before || this.getRoom(roomId)?.getMyMembership() === "leave") store.removeRoom(roomId);
  }

  /** Goes on when the page closes: the user has seen the room vanish. The library's own way does not do that. */
  leaveRoom(roomId: string): Promise<void> {
    const path = `/rooms/${encodeURIComponent(roomId)}/leave`;
    return this.end(roomId, () =>
      this.running.http.authedRequest(Method.Post, path, undefined, {}, { keepAlive: true }),
    );
  }

  forgetRoom(roomId: string): Promise<void> {
    return this.end(roomId, () => this.running.forget(roomId, false));
  }

  async setRoomTopic(roomId: string, topic: string): Promise<void> {
    await this.running.setRoomTopic(roomId, topic);
  }

  /** Each change builds on the levels that the server has, one after the other: else the second would undo the first. */
  setPowerLevel(roomId: string, userId: string, level: number): Promise<void> {
    return this.runExclusive(roomId, async () => {
      const levels = await this.running.getStateEvent(roomId, "m.room.power_levels", "");
      const users = { ...levels.users, [userId]: level };
      await this.sendStateEvent(roomId, "m.room.power_levels", { ...levels, users });
    });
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
}

import {
  ConditionKind,
  MatrixError,
  MatrixEvent,
  Method,
  PushRuleActionName,
  PushRuleKind,
  retryNetworkOperation,
  type IPushRule,
  type IPushRules,
} from "matrix-js-sdk";
import { matrixId, matrixIdLocalPart } from "#entities/chat/identifiers";
import { MediaOperations } from "./mediaOperations";
import { untyped, type Content } from "./runningClient";

const IGNORED = "m.ignored_user_list";
const POLL_RULE = "m.merelin.poll";

/** Earlier versions look for the action "dont_notify", which newer servers drop. So any rule that does not notify mutes. */
const MUTE = [PushRuleActionName.DontNotify];
const isMuteRule = (rule: IPushRule) => rule.enabled && !rule.actions.includes(PushRuleActionName.Notify);
export const mutedRoomsIn = ({ global }: IPushRules): string[] =>
  (global.room ?? []).filter(isMuteRule).map((rule) => rule.rule_id);

/** The account, its data and rules on the server, and other users. */
export class AccountOperations extends MediaOperations {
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
    return this.runExclusive(IGNORED, async () => {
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
    return await this.uploadContentMxc(image);
  }

  async setAvatarMxc(mxc: string): Promise<void> {
    await this.running.setAvatarUrl(mxc);
  }

  /** The client's own copy has the new content then, however late the sync tells of it. */
  async setAccountData(type: string, content: Content): Promise<void> {
    await retryNetworkOperation(5, () => untyped(this.running).setAccountDataRaw(type, content));
    this.running.store.storeAccountDataEvents([new MatrixEvent({ type, content })]);
  }

  getAccountData(type: string): Content | null {
    return (this.client && untyped(this.client).getAccountData(type)?.getContent()) ?? null;
  }

  async setRoomAccountData(roomId: string, type: string, content: Content): Promise<void> {
    await untyped(this.running).setRoomAccountData(roomId, type, content);
  }

  /** Rooms muted on the server, by this device or another. Asks the server: the sync tells of later changes only. */
  async getMutedRoomIds(): Promise<string[]> {
    return mutedRoomsIn(await this.running.getPushRules());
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

  setRoomMuted(roomId: string, muted: boolean): Promise<void> {
    return this.runExclusive(`mute ${roomId}`, async () => {
      const client = this.running;
      if (muted) await client.addPushRule("global", PushRuleKind.RoomSpecific, roomId, { actions: MUTE });
      else if ((await this.getMutedRoomIds()).includes(roomId))
        await client.deletePushRule("global", PushRuleKind.RoomSpecific, roomId);
    });
  }
}

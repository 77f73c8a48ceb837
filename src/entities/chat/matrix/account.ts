/** The account on the home server: its profile, data and push rules, and the users that it finds or ignores. */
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
import type { MatrixClientService } from "./clientService";
import { type Content, untyped } from "./untypedClient";

export async function setDisplayName({ runningClient }: MatrixClientService, name: string): Promise<void> {
  await runningClient.setDisplayName(name);
}

export async function setAvatarMxc({ runningClient }: MatrixClientService, mxc: string): Promise<void> {
  await runningClient.setAvatarUrl(mxc);
}

export async function searchUserDirectory({ runningClient }: MatrixClientService, term: string, limit = 20) {
  const { limited, results } = await runningClient.searchUserDirectory({ term, limit });
  return { limited, results: results ?? [] };
}

export const getAccountData = ({ client }: MatrixClientService, type: string): Content | null =>
  (client && untyped(client).getAccountData(type)?.getContent()) ?? null;

/**
 * Fetches the content from the server before changing it, since another device may have changed it, too. A retry fetches it
 * again. The client's own copy has the new content at once, however late the sync returns it, unless it is the data of a room.
 */
export const changeAccountData = (
  service: MatrixClientService,
  type: string,
  change: (content: Content) => Content,
  roomId = "",
): Promise<void> =>
  service.runExclusive(`${type} ${roomId}`, () =>
    retryNetworkOperation(3, async () => {
      const { http, store } = service.runningClient;
      const owner = `/user/${encodeURIComponent(service.getUserId() ?? "")}`;
      const path = `${owner}${roomId && `/rooms/${encodeURIComponent(roomId)}`}/account_data/${type}`;
      const current = await http.authedRequest<Content>(Method.Get, path).catch((error: unknown): Content => {
        if (error instanceof MatrixError && error.httpStatus === 404) return {};
        throw error;
      });
      const content = change(current);
      await http.authedRequest(Method.Put, path, undefined, content);
      if (!roomId) store.storeAccountDataEvents([new MatrixEvent({ type, content })]);
    }),
  );

export async function setRoomAccountData(
  service: MatrixClientService,
  roomId: string,
  type: string,
  content: Content,
): Promise<void> {
  await untyped(service.runningClient).setRoomAccountData(roomId, type, content);
}

const IGNORED = "m.ignored_user_list";

export function getIgnoredMatrixUserIds({ client }: MatrixClientService): string[] {
  try {
    return client?.getIgnoredUsers() ?? [];
  } catch {
    return [];
  }
}

export const isMatrixUserIgnored = (service: MatrixClientService, userId: string): boolean =>
  getIgnoredMatrixUserIds(service).includes(userId);

export const setIgnored = (service: MatrixClientService, userId: string, isIgnored: boolean): Promise<void> =>
  changeAccountData(service, IGNORED, (list) => {
    const { [userId]: _, ...others } = (list.ignored_users ?? {}) as Content;
    return { ...list, ignored_users: isIgnored ? { ...others, [userId]: {} } : others };
  });

/**
 * Earlier versions look for the action "dont_notify", which newer servers drop. So a room counts as muted if its rule lacks
 * the action "notify".
 */
const MUTE = [PushRuleActionName.DontNotify];
const isMuteRule = (rule: IPushRule) => rule.enabled && !rule.actions.includes(PushRuleActionName.Notify);
export const mutedRoomsIn = ({ global }: IPushRules): string[] =>
  (global.room ?? []).filter(isMuteRule).map((rule) => rule.rule_id);

/** Rooms muted on any device of the account. Asks the server, since the sync reports later changes only. */
export async function getMutedRoomIds(service: MatrixClientService): Promise<string[]> {
  return mutedRoomsIn(await service.runningClient.getPushRules());
}

export async function setRoomMuted(service: MatrixClientService, roomId: string, muted: boolean): Promise<void> {
  const client = service.runningClient;
  if (muted) await client.addPushRule("global", PushRuleKind.RoomSpecific, roomId, { actions: MUTE });
  else if ((await getMutedRoomIds(service)).includes(roomId))
    await client.deletePushRule("global", PushRuleKind.RoomSpecific, roomId);
}

const POLL_RULE = "m.merelin.poll";

/** Adds a push rule, without which the server counts no poll as unread. */
export async function countPollsAsUnread(service: MatrixClientService): Promise<void> {
  const { global } = await service.runningClient.getPushRules();
  if (global.underride?.some((rule) => rule.rule_id === POLL_RULE)) return;
  await service.runningClient.addPushRule("global", PushRuleKind.Underride, POLL_RULE, {
    conditions: [{ kind: ConditionKind.EventMatch, key: "type", pattern: "org.matrix.msc3381.poll.start" }],
    actions: [PushRuleActionName.Notify],
  });
}

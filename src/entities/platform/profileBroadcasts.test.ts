import { expect, test, vi } from "vitest";
import type { Actions, Action, UserInfo } from "./legacy";
import { ProfileBroadcasts } from "./profileBroadcasts";

test("a profile is queued once, however often it is sent, until it has got out or is refused", async () => {
  const attempt = vi.fn<() => Promise<void>>().mockRejectedValue("actions_noinputs_wait");
  const action = { processingWithIteractions: attempt } as unknown as Action;
  const add = vi.fn().mockResolvedValue(action);
  const queue = { addAccount: () => ({ loadUnspents: async () => {} }), addActionAndSendIfCan: add };
  const broadcasts = new ProfileBroadcasts(queue as unknown as Actions);
  const send = () => broadcasts.broadcast("P1", {} as UserInfo);

  for (const sent of await Promise.allSettled([send(), send()]))
    expect(sent).toEqual({ status: "rejected", reason: "actions_noinputs_wait" });
  attempt.mockImplementation(async () => void (action.transaction = "txid"));
  expect(await Promise.all([send(), send()])).toEqual([action, action]);
  expect(add).toHaveBeenCalledOnce();

  add.mockResolvedValue({ rejected: 18, processingWithIteractions: attempt });
  await expect(send()).rejects.toBe("18");
  await expect(send()).rejects.toBe("18");
  expect(add).toHaveBeenCalledTimes(3);
});

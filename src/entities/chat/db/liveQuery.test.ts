import "fake-indexeddb/auto";
import { Dexie, RangeSet } from "dexie";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import { useLiveQuery } from "./liveQuery";
import { incoming, openTestDatabase, ROOM } from "./testSetup";

const scope = effectScope();
beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

it("updates with the data and the dependencies until its scope ends", async () => {
  const { messages, writer } = openTestDatabase();
  const limit = ref(1);
  const query = vi.fn(async () => (await messages.getMessages(ROOM, limit.value)).map(({ content }) => content));
  const { data, isReady } = scope.run(() => useLiveQuery(query, limit, ["initial"]))!;
  expect([data.value, isReady.value]).toEqual([["initial"], false]);
  await expect.poll(() => data.value).toEqual([]);
  await writer.writeMessages([incoming({ content: "one" }), incoming({ content: "two" })]);
  await expect.poll(() => data.value).toEqual(["two"]);
  limit.value = 2;
  await expect.poll(() => data.value).toEqual(["one", "two"]);

  scope.stop();
  query.mockClear();
  await writer.writeMessage(incoming());
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(query).not.toHaveBeenCalled();
});

it("shows the result of each run, even if data changes before it ends", async () => {
  const { messages, writer } = openTestDatabase();
  const ends: (() => void)[] = [];
  const { data } = effectScope().run(() =>
    useLiveQuery(
      async () => {
        const { length: count } = await messages.getMessages(ROOM);
        await new Promise<void>((resolve) => ends.push(resolve));
        return count;
      },
      undefined,
      -1,
    ),
  )!;
  for (const count of [0, 1, 2]) {
    await expect.poll(() => ends.length).toBe(count + 1);
    await writer.writeMessage(incoming());
    await new Promise((resolve) => setTimeout(resolve, 10)); // Dexie reports changes with a delay
    ends[count]();
    await expect.poll(() => data.value).toBe(count);
  }
});

it("runs again if all data may have changed during its first run", async () => {
  const query = vi.fn(async () => "read again").mockReturnValueOnce(new Promise(() => {}));
  const { data } = effectScope().run(() => useLiveQuery(query, undefined, ""))!;
  await expect.poll(() => query.mock.calls.length).toBe(1);
  Dexie.on.storagemutated.fire({ all: new RangeSet(-Infinity, [[]]) });
  expect(query).toHaveBeenCalledOnce(); // not again while the first run is reading
  await expect.poll(() => data.value).toBe("read again");
});

it("retries a failing query three times before it reports the error", async () => {
  vi.useFakeTimers();
  const query = vi.fn(() => Promise.reject(new Error("damaged")));
  const { error } = effectScope().run(() => useLiveQuery(query, undefined, null))!;
  const callsAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    await nextTick();
    return query.mock.calls.length;
  };
  expect([await callsAfter(900), await callsAfter(1000), await callsAfter(2000)]).toEqual([1, 2, 3]);
  expect(error.value).toBeNull();
  expect(await callsAfter(4000)).toBe(4);
  expect(error.value?.message).toBe("damaged");
});

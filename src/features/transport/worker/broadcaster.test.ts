import { expect, onTestFinished, test, vi } from "vitest";
import { Broadcaster } from "./broadcaster";

function join(): Broadcaster {
  const one = new Broadcaster(expect.getState().currentTestName!);
  onTestFinished(() => one.close());
  return one;
}

test("listeners receive messages from others, once or repeatedly", async () => {
  const [here, there] = [join(), join()];
  const received: string[] = [];
  const first = here.on("update", () => received.push("first"));
  here.on("update", () => received.push("second"));
  here.once("update", () => received.push("once"));
  there.send("update");
  await expect.poll(() => received).toEqual(["first", "second", "once"]);
  here.remove("update", first);
  expect(here.on("update", (text) => received.push(`${text}`))).toBe(3); // ids are not reused
  here.send("update", "own");
  there.send("update", "theirs");
  await expect.poll(() => received.slice(3)).toEqual(["second", "theirs"]);
});

test("a request resolves to the first response, or to undefined after an error or 2 s", async () => {
  const [here, there, third] = [join(), join(), join()];
  vi.spyOn(console, "warn").mockReturnValue();
  there.handle("double", (n: number) => n * 2);
  third.handle("double", () => new Promise(() => {}));
  there.handle("fail", () => {
    throw new Error("no");
  });
  expect(await Promise.all([here.invoke("double", 4), here.invoke("double", 5)])).toEqual([8, 10]);
  vi.useFakeTimers(); // the timeout doesn't end by itself now
  expect(await here.invoke("fail")).toBeUndefined();
  const silence = here.invoke("nobody");
  vi.advanceTimersByTime(2000);
  expect(await silence).toBeUndefined();
  vi.useRealTimers();
});

test("the format of messages is compatible with other versions", async () => {
  const page = join();
  page.handle("AltTransportActive", (url: string) => url === "https://a.example/");
  const worker = new BroadcastChannel(expect.getState().currentTestName!);
  const answer = new Promise((resolve) => (worker.onmessage = ({ data }) => resolve(data)));
  worker.postMessage({ name: "AltTransportActive", data: { id: "1x", data: "https://a.example/" } });
  expect(await answer).toEqual({ name: "AltTransportActive_result[1x]", data: true });
  worker.close();
  expect({ ...(await import("./messages")) }).toEqual({
    SERVICE_WORKER: "ServiceWorker",
    EXTENDED_FETCH: "ExtendedFetch",
    ALT_TRANSPORT_ACTIVE: "AltTransportActive",
    TRANSPORT_POLICY: "TransportPolicy",
    CLAIM: "Claim",
    RETIRE: "Retire",
    NETWORK_STATS: "network-stats",
    PHONE: "phone",
    DESKTOP: "desktop",
  });
});

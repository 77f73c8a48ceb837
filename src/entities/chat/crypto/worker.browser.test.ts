import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { getCryptoWorker } from "./workerPool";
import { say, TestRoom, type Party } from "./testParties";

const posted = vi.spyOn(Worker.prototype, "postMessage");
let a: Party;
let b: Party;

beforeAll(async () => {
  const shared = new TestRoom(true);
  [a, b] = [await shared.join("aa"), await shared.join("bb")];
  a.hcrypto.setBlock({ height: 2 });
});
afterEach(() => void posted.mockClear());

it("encrypts and decrypts texts and files in the worker", async () => {
  expect(await say(a, "hello", a, b)).toEqual(["hello", "hello"]);
  const { file, secrets } = await a.room.encryptFile(new Blob(["picture"]));
  const key = await b.room.decryptKey({ sender: "aa", content: { info: { secrets } } });
  expect(await (await b.room.decryptFile(file, key)).text()).toBe("picture");
  expect(posted).toHaveBeenCalledTimes(3); // a shared secret for each side, and the file
});

it("passes errors on from the worker", async () => {
  const content = await a.room.encryptEvent("hello");
  const event = { event_id: "$1", sender: "aa", content: { ...content, block: 5 } };
  await expect(b.room.decryptEvent(event)).rejects.toThrow("AES-SIV: ciphertext verification failure!");
});

it("runs the pending jobs of a crashed worker on the page, and starts another worker", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const crashed = getCryptoWorker();
  posted.mockImplementationOnce(function (this: Worker) {
    queueMicrotask(() => this.dispatchEvent(new ErrorEvent("error", { message: "out of memory" })));
  });
  a.hcrypto.setBlock({ height: 3 }); // needs another secret
  expect(await say(a, "still there", b)).toEqual(["still there"]);
  expect(posted).toHaveBeenCalledTimes(2);
  expect(getCryptoWorker()).not.toBe(crashed);
});

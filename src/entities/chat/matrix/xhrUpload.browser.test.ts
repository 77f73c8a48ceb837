import type { MatrixClient } from "matrix-js-sdk";
import { afterEach, expect, test, vi } from "vitest";
import { announceReconnection } from "#shared/lib/page/connectivity";
import { uploadWithXhr } from "./xhrUpload";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function changeConnection(property: "type" | "effectiveType", values: string[]): void {
  const { connection } = navigator as unknown as { connection: EventTarget };
  for (const value of values) {
    Object.defineProperty(connection, property, { value, configurable: true });
    connection.dispatchEvent(new Event("change"));
  }
}

test.each([
  ["the network was lost", announceReconnection],
  ["a change to mobile data", () => changeConnection("type", ["wifi", "cellular"])],
])("waits longer for bytes that a phone has buffered, but not after %s", async (_, changeNetwork) => {
  vi.useFakeTimers();
  const stub = {
    upload: {} as { onprogress(event: object): void },
    status: 0,
    open() {},
    setRequestHeader() {},
    send() {},
  };
  const request = Object.assign(stub, { onloadend() {}, abort: () => request.onloadend() });
  vi.stubGlobal("XMLHttpRequest", function () {
    return request;
  });
  const onEnd = vi.fn();
  const client = { http: { getUrl: () => "", opts: {} } } as unknown as MatrixClient;
  uploadWithXhr(client, new Blob()).catch(onEnd);
  request.upload.onprogress({ loaded: 1_500_000, total: 1_500_000 }); // up to 1 MB is buffered: that may take 250 s more
  await vi.advanceTimersByTimeAsync(100_000);
  changeConnection("effectiveType", ["2g", "slow-2g"]); // still the same connection
  await vi.advanceTimersByTimeAsync(100_000);
  changeNetwork(); // from now on, only the usual 30 s
  await vi.advanceTimersByTimeAsync(29_000);
  expect(onEnd).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2000);
  expect(onEnd).toHaveBeenCalled();
});

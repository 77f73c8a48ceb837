import { expect, test, vi } from "vitest";
import { bindCreateButton, buildChat } from "./streamChat";

test("a new room is shown once the chat component is ready, also after a reload", async () => {
  document.body.innerHTML = `<button id="create-chat"></button><div id="exported"><p></p><div></div></div>`;
  bindCreateButton();
  vi.useFakeTimers();
  const missing = vi.spyOn(console, "error").mockImplementation(() => {});
  buildChat();
  expect(missing).toHaveBeenCalledExactlyOnceWith("missing:roomId");
  expect(vi.getTimerCount()).toBe(0);

  const renderChatToElement = vi.fn(async () => "shown");
  const core = { mtrx: {} as { client?: object }, createStreamRoom: vi.fn(async () => "!room") };
  Object.assign(globalThis, { core, matrixchat: { mtrx: { core: { renderChatToElement } } } });
  document.querySelector("button")!.click();
  await vi.advanceTimersByTimeAsync(3000);
  expect(core.createStreamRoom).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^ForTest-\w+$/));
  expect(renderChatToElement).not.toHaveBeenCalled();
  core.mtrx.client = {};
  await vi.advanceTimersByTimeAsync(1000);
  buildChat();
  const call = [document.querySelector("#exported div"), "!room", { style: "stream" }];
  expect(renderChatToElement.mock.calls).toEqual([call, call]);
  vi.useRealTimers();
});

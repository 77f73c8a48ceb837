import { expect, test } from "vitest";
import type { DisplayMessage } from "#entities/chat/types";
import { collectLinks, linkAddress, linkHost } from "./links";

const message = (id: string, content: string) => ({ id, content, timestamp: 1 }) as DisplayMessage;

test("each link is listed once, with the newest message that contains it", () => {
  const messages = [
    message("new", "www.a.example and https://b.example/x."),
    message("unsafe", "http://192.168.0.1/reboot http://localhost:8080 http://[broken"),
    message("old", "<https://b.example/x.> HTTPS://C.example HTTP://www.d.example http://e.example"),
  ];
  expect(collectLinks(messages).map(({ url, message: { id } }) => [url, id])).toEqual([
    ["www.a.example", "new"],
    ["https://b.example/x.", "new"],
    ["www.d.example", "old"],
    ["http://e.example", "old"],
  ]);
});

test("a link is labelled with its host", () => {
  expect([linkHost("www.a.example/x"), linkAddress("www.a.example/x")]).toEqual([
    "www.a.example",
    "https://www.a.example/x",
  ]);
  expect(linkHost("https://b.example:8080/x?y")).toBe("b.example");
});

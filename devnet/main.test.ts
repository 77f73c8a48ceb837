import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { accountFromPhrase } from "./accounts.ts";
import { startDevnet } from "./main.ts";

async function control(url: string, name: string, args: unknown[]) {
  const answer = await fetch(`${url}/platform/${name}`, { method: "POST", body: JSON.stringify(args) });
  return answer.json() as Promise<any>;
}

test("creates two accounts with channels at the first start, and restores them with the same ports", async () => {
  const folder = mkdtempSync(join(tmpdir(), "devnet-"));
  const first = await startDevnet({ folder });
  const { settings, people } = first;
  const { host, port } = settings.proxies![0];
  const call = async (method: string, parameters: unknown[]) => {
    const headers = { "content-type": "application/json" };
    const body = JSON.stringify({ method, parameters });
    const answer = await fetch(`http://${host}:${port}/rpc/${method}`, { method: "POST", headers, body });
    return ((await answer.json()) as any).data;
  };
  const alice = accountFromPhrase(people[0].phrase);
  const channels = async () => (await call("getsubscribeschannels", [alice.address, 4675546, 0, 20])).channels;
  const known = await channels();
  expect(known).toHaveLength(4);
  const { address, lastContent } = known.at(-1);
  const feed = await call("getprofilefeed", [0, "", 10, "", [], [], [], [], [], "", address]);
  expect(feed[0].txid).toBe(lastContent.txid);
  expect(await call("getcomments", ["", "", "", [feed.at(-1).txid]])).toHaveLength(1);
  const height = await control(first.controlsUrl, "mine", [2]);
  await first.close();

  const second = await startDevnet({ folder });
  expect(second.settings).toEqual(settings);
  expect(second.people).toEqual(people);
  expect(await channels()).toEqual(known);
  expect((await call("getnodeinfo", [])).height).toBe(height);

  await expect(startDevnet({ folder })).rejects.toThrow("running from this folder already");
  await second.close();

  const stranger = createServer().listen(Number(new URL(settings.matrixHost!).port), "127.0.0.1");
  const third = await startDevnet({ folder });
  expect(third.people).toEqual(people);
  expect(third.settings).toMatchObject({ matrixServerName: settings.matrixServerName, proxies: settings.proxies });
  expect(third.settings.matrixHost).not.toBe(settings.matrixHost);
  await third.close();
  stranger.close();
  rmSync(folder, { recursive: true });
});

test("the control server lists the controls, calls functions and changes settings", async () => {
  const net = await startDevnet();
  const ask = async (path: string, body?: string) => {
    const answer = await fetch(net.controlsUrl + path, body === undefined ? {} : { method: "POST", body });
    return answer.text();
  };
  expect(await ask("/")).toContain("/platform/giveCoins (to, coins)");
  const cara = JSON.parse(await ask("/platform/createAccount", '{"name": "Cara"}'));
  expect(cara.address).toMatch(/^P/);
  expect(JSON.parse(await ask("/platform/giveCoins", '["cara", 2]'))).toHaveLength(64);
  await ask("/homeserver/settings", '{"turn": false}');
  expect(net.controls.homeserver.settings.turn).toBe(false);
  expect(await ask("/homeserver/settings", '{"tern": false}')).toContain("tern cannot be set");
  expect(JSON.parse(await ask("/platform/unknownCalls", "[]")), "nothing to set").toEqual([]);
  const fromPage = await fetch(`${net.controlsUrl}/platform/mine`, { method: "POST", headers: { origin: "http://x" } });
  expect(fromPage.status).toBe(403);
  await net.close();
});

test("the web services respond at the addresses in the settings", async () => {
  const net = await startDevnet();
  const { settings } = net;
  const json = async (address: string, options = {}) => (await fetch(address, options)).json() as Promise<any>;

  const gifs = `${settings.gifService}/api/v1/${settings.gifServiceKey}/gifs`;
  const first = (await json(`${gifs}/search?q=cat&per_page=10&page=1&rating=pg-13`)).data;
  const second = (await json(`${gifs}/search?q=cat&per_page=10&page=2&rating=pg-13`)).data;
  expect([first.data.length, first.has_next, second.data.length, second.has_next]).toEqual([10, true, 5, false]);
  const emoji = "android/keyboard/emojikitchen/20201001/u1f600/u1f600_u2615.png";
  for (const [url, start] of [
    [first.data[0].file.md.gif.url, "GIF89a"],
    [`${settings.emojiPictures}/${emoji}`, "PNG"],
  ])
    expect(await (await fetch(url)).text()).toContain(start);

  const headers = { authorization: `Bearer ${settings.issueTrackerToken}`, "x-github-api-version": "2022-11-28" };
  const repository = `${settings.issueTracker}/repos/${settings.issueRepository}`;
  const send = (method: string, path: string, body: object) =>
    json(`${repository}/${path}`, { method, headers, body: JSON.stringify(body) });
  const { number } = await send("POST", "issues", { title: "It broke", body: "", labels: ["bug-report"] });
  await send("POST", `issues/${number}/comments`, { body: "mended" });
  await send("PATCH", `issues/${number}`, { state: "closed", state_reason: "completed" });
  expect(await json(`${settings.issueRepositoryPage}/issues/${number}`)).toMatchObject({
    title: "It broke",
    state: "closed",
    comments: ["mended"],
  });
  const picture = { message: "screenshot", content: btoa("picture") };
  const { content } = await send("PUT", "contents/bug-screenshots/1.jpg", picture);
  expect(await (await fetch(content.download_url)).text()).toBe("picture");
  expect((await fetch(`${repository}/issues`, { method: "POST", body: "{}" })).status).toBe(401);
  expect((await json(settings.latestRelease!)).assets[1].name).toMatch(/\.apk$/);
  await net.close();
});

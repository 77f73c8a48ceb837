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

test("two people and their channels are there from the first start, and at the same addresses at the next", async () => {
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
  expect(known).toHaveLength(3);
  const feed = await call("getprofilefeed", [0, "", 10, "", [], [], [], [], [], "", known[0].address]);
  expect(feed[0].txid).toBe(known[0].lastContent.txid);
  expect(await call("getcomments", ["", "", "", [feed.at(-1).txid]])).toHaveLength(1);
  const height = await control(first.controlsUrl, "mine", [2]);
  await first.close();

  const second = await startDevnet({ folder });
  expect(second.settings).toEqual(settings);
  expect(second.people).toEqual(people);
  expect(await channels()).toEqual(known);
  expect((await call("getnodeinfo", [])).height).toBe(height);

  const warnings: string[] = [];
  const beside = await startDevnet({ folder, onWarning: (text) => warnings.push(text) });
  expect(warnings).toEqual([expect.stringContaining("running already")]);
  expect(beside.people.map(({ name }) => name)).toEqual(["Alice", "Boris"]);
  await beside.close();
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

test("the controls explain themselves, call and set", async () => {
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
  const fromPage = await fetch(`${net.controlsUrl}/platform/mine`, { method: "POST", headers: { origin: "http://x" } });
  expect(fromPage.status).toBe(403);
  await net.close();
});

import { afterEach, beforeEach, expect, test } from "vitest";
import { alice, openHost } from "./testHost.ts";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => void (host = await openHost()));
afterEach(() => host.end());

const prepared = () => {
  const answers: unknown[][] = [];
  return new Promise<unknown[][]>((done) =>
    host.app.platform.prepare((...answer) => {
      answers.push(answer);
      setTimeout(done, 50, answers); // long enough for a second answer
    }),
  );
};

test("a start answers once, for a guest and for somebody signed in, whose account the queue then has", async () => {
  expect(await prepared()).toEqual([[undefined]]);
  expect(host.app.Actions.getAccounts()).toEqual({});
  host.signIn(alice);
  expect(await prepared()).toEqual([[undefined]]);
  expect(Object.keys(host.app.Actions.getAccounts())).toEqual([alice.address]);
});

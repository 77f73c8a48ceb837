import { expect, test, vi } from "vitest";
import { sleep } from "#shared/lib/async/timeout";
import { alice, boris, openPlatform } from "./testPlatform";
import { loadPlatform } from "./appInitializer";
import { mapSearchUserRecords } from "./userSearch";

test("skips invalid entries, and keeps people whose name can't be decoded", () => {
  const answer = [
    null,
    7,
    { address: "PAnna", name: "%D0%90%D0%BD%D0%BD%D0%B0" },
    { address: "PBen", name: "100% Ben" },
    { address: "PCarl", name: "50%2F50 %D0%90" },
  ];
  expect(mapSearchUserRecords(answer).map(({ name }) => name)).toEqual(["Анна", "100% Ben", "50%2F50 А"]);
});

test("finds a person whom only the slower of two servers returns", async () => {
  const { controls, close } = await openPlatform();
  controls.lie(0, "searchusers", [{ address: boris.address, name: "Alice" }]);
  controls.lie(1, "searchusers", async (found: object[]) => {
    await sleep(2500);
    return found;
  });
  const showFirst = vi.fn();
  const found = await (await loadPlatform()).searchUsers("Alice", showFirst);
  expect(found.map(({ address }) => address).toSorted()).toEqual(
    [alice, boris].map(({ address }) => address).toSorted(),
  );
  expect(showFirst).toHaveBeenNthCalledWith(1, [expect.objectContaining({ address: boris.address })]);
  await close();
});

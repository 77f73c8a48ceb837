import "fake-indexeddb/auto";
import { expect, it, vi } from "vitest";
import * as chain from "#entities/platform/chain/index";

const PHRASE_OF_DIGITS = "high index simple patch flavor aim wrestle armor portion aisle hazard siren";
const good = `${"abandon ".repeat(11)}about`;
const generateMnemonic = vi.fn().mockReturnValueOnce(PHRASE_OF_DIGITS).mockReturnValue(good);
vi.mock("#entities/platform/legacy", () => ({
  chainLibrary: () => ({ ...chain, bip39: { ...chain.bip39, generateMnemonic } }),
}));
vi.mock("../ownProfile", () => ({ actAs: () => {} }));
vi.mock("./phrase", () => ({ loadMnemonic: () => null, saveMnemonic: async () => {} }));
const { accountFromSecret } = await import("../keys");
const { generateRegistrationKeys } = await import("./newAccount");

it("never generates an address whose user name home servers reject", async () => {
  expect(await generateRegistrationKeys()).toEqual(accountFromSecret(good));
});

import "fake-indexeddb/auto";
import { expect, it, vi } from "vitest";
import * as chain from "#entities/platform/chain/index";

/** The user name of its account has only digits, which home servers reject. */
const UNUSABLE_PHRASE = "high index simple patch flavor aim wrestle armor portion aisle hazard siren";
const USABLE_PHRASE = `${"abandon ".repeat(11)}about`;
const generateMnemonic = vi.fn().mockReturnValueOnce(UNUSABLE_PHRASE).mockReturnValue(USABLE_PHRASE);
vi.mock("#entities/platform/legacy", () => ({
  chainLibrary: () => ({ ...chain, bip39: { ...chain.bip39, generateMnemonic } }),
}));
vi.mock("../ownProfile", () => ({ actAs: () => {} }));
vi.mock("./phrase", () => ({ loadMnemonic: () => null, saveMnemonic: async () => {} }));
const { accountFromSecret } = await import("../keys");
const { generateRegistrationKeys } = await import("./newAccount");

it("a new account never has a user name that home servers reject", async () => {
  expect(await generateRegistrationKeys()).toEqual(accountFromSecret(USABLE_PHRASE));
});

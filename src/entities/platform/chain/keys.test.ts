/*
 * Checks key derivation, recovery phrases, signatures, addresses and key pairs through the chain
 * library's public index, so the modules are tested as callers combine them. Published vectors fix
 * the exact bytes where a standard exists; the other tests compare two routes to the same result
 * or expect a particular error. Vectors for extended keys use `bitcoinKeys`, while calls without a
 * network argument use the platform's own versions. One test loads the library a second time with
 * a global flag set, because the network is chosen at load time.
 */
import { bytesToHex as hex, hexToBytes as bytes } from "@noble/hashes/utils.js";
import { describe, expect, test, vi } from "vitest";
import { inspect } from "node:util";
import { address, bip32, bip39, crypto, ecc, ECPair, networks, payments, script } from "./index";

/** The published vectors name Bitcoin's main network. */
const bitcoinKeys = { ...networks.bitcoin, wif: 0x80, bip32: { public: 0x0488b21e, private: 0x0488ade4 } };

describe("BIP32", () => {
  // An apostrophe in a path marks a hardened step. The long paths mix both kinds and include the
  // highest hardened index, 2147483647.
  const vectors: [seed: string, chain: [path: string, publicKey: string, privateKey: string][]][] = [
    [
      "000102030405060708090a0b0c0d0e0f",
      [
        [
          "m/0'",
          "xpub68Gmy5EdvgibQVfPdqkBBCHxA5htiqg55crXYuXoQRKfDBFA1WEjWgP6LHhwBZeNK1VTsfTFUHCdrfp1bgwQ9xv5ski8PX9rL2dZXvgGDnw",
          "xprv9uHRZZhk6KAJC1avXpDAp4MDc3sQKNxDiPvvkX8Br5ngLNv1TxvUxt4cV1rGL5hj6KCesnDYUhd7oWgT11eZG7XnxHrnYeSvkzY7d2bhkJ7",
        ],
        [
          "m/0'/1/2'/2/1000000000",
          "xpub6H1LXWLaKsWFhvm6RVpEL9P4KfRZSW7abD2ttkWP3SSQvnyA8FSVqNTEcYFgJS2UaFcxupHiYkro49S8yGasTvXEYBVPamhGW6cFJodrTHy",
          "xprvA41z7zogVVwxVSgdKUHDy1SKmdb533PjDz7J6N6mV6uS3ze1ai8FHa8kmHScGpWmj4WggLyQjgPie1rFSruoUihUZREPSL39UNdE3BBDu76",
        ],
      ],
    ],
    [
      "fffcf9f6f3f0edeae7e4e1dedbd8d5d2cfccc9c6c3c0bdbab7b4b1aeaba8a5a29f9c999693908d8a8784817e7b7875726f6c696663605d5a5754514e4b484542",
      [
        [
          "m/0/2147483647'/1/2147483646'/2",
          "xpub6FnCn6nSzZAw5Tw7cgR9bi15UV96gLZhjDstkXXxvCLsUXBGXPdSnLFbdpq8p9HmGsApME5hQTZ3emM2rnY5agb9rXpVGyy3bdW6EEgAtqt",
          "xprvA2nrNbFZABcdryreWet9Ea4LvTJcGsqrMzxHx98MMrotbir7yrKCEXw7nadnHM8Dq38EGfSh6dqA9QWTyefMLEcBYJUuekgW4BYPJcr9E7j",
        ],
      ],
    ],
    [
      "4b381541583be4423346c643850da4b320e46a87ae3d2a4e6da11eba819cd4acba45d239319ac14f863b8d5ab5a0d0c64d2e8a1e7d1457df2e5a3c51c73235be",
      [
        [
          "m/0'",
          "xpub68NZiKmJWnxxS6aaHmn81bvJeTESw724CRDs6HbuccFQN9Ku14VQrADWgqbhhTHBaohPX4CjNLf9fq9MYo6oDaPPLPxSb7gwQN3ih19Zm4Y",
          "xprv9uPDJpEQgRQfDcW7BkF7eTya6RPxXeJCqCJGHuCJ4GiRVLzkTXBAJMu2qaMWPrS7AANYqdq6vcBcBUdJCVVFceUvJFjaPdGZ2y9WACViL4L",
        ],
      ],
    ],
    [
      "3ddd5602285899a946114506157c7997e5444528f3003f6134712147db19b678",
      [
        [
          "m/0'/1'",
          "xpub6BJA1jSqiukeaesWfxe6sNK9CCGaujFFSJLomWHprUL9DePQ4JDkM5d88n49sMGJxrhpjazuXYWdMf17C9T5XnxkopaeS7jGk1GyyVziaMt",
          "xprv9xJocDuwtYCMNAo3Zw76WENQeAS6WGXQ55RCy7tDJ8oALr4FWkuVoHJeHVAcAqiZLE7Je3vZJHxspZdFHfnBEjHqU5hG1Jaj32dVoS6XLT1",
        ],
      ],
    ],
  ];

  test.each(vectors)("published vector %#", (seed, chain) => {
    // The network is passed explicitly, as the default one would give the prefixes tprv and tpub
    // instead of xprv and xpub.
    const master = bip32.fromSeed(bytes(seed), bitcoinKeys);
    for (const [path, publicKey, privateKey] of chain) {
      // Derived from the master for each path, not from the previous node, because a path that
      // starts with "m" is refused on a child.
      const node = master.derivePath(path);
      expect([node.neutered().toBase58(), node.toBase58()]).toEqual([publicKey, privateKey]);
      // Parsing the published text must give back the same key, which covers the reading direction
      // as well.
      expect(bip32.fromBase58(privateKey, bitcoinKeys).privateKey).toEqual(node.privateKey);
    }
  });

  test("a public node derives the same public children", () => {
    const master = bip32.fromSeed(new Uint8Array(16).fill(7));
    // A normal child depends only on the parent's public key and chain code, so both routes must
    // agree. A hardened child needs the private key, hence the error below.
    expect(hex(master.neutered().derive(5).publicKey)).toBe(hex(master.derive(5).publicKey));
    expect(() => master.neutered().deriveHardened(0)).toThrow("Missing private key for hardened child key");
    expect(() => master.derive(1).derivePath("m/1")).toThrow("Expected master, got child");
    expect(master.toBase58()).toMatch(/^tprv/);
    expect(master.neutered().toBase58()).toMatch(/^tpub/);
  });

  // The limits are 16 and 64 bytes; 15 and 65 are the nearest lengths outside them.
  test.each([
    [15, "Seed should be at least 128 bits"],
    [65, "Seed should be at most 512 bits"],
  ])("refuses a seed of %i bytes", (length, message) => {
    expect(() => bip32.fromSeed(new Uint8Array(length))).toThrow(message);
  });

  test("refuses extended keys that contradict themselves", () => {
    // The 78 bytes of BIP32: version at 0, depth at 4, parent fingerprint at 5, index at 9, chain
    // code at 13 and key at 45. A master has depth 0, so its fingerprint and index must be 0 too.
    const raw = address.base58check.decode(bip32.fromSeed(new Uint8Array(16)).toBase58());
    // Changes one byte in a fresh copy, so the cases do not affect each other. Encoding again
    // computes a new checksum; otherwise the text would fail there and never reach the check of
    // the field. The result is a function because `toThrow` has to call it.
    const changed = (at: number, value: number) => {
      const copy = Uint8Array.from(raw);
      copy[at] = value;
      return () => bip32.fromBase58(address.base58check.encode(copy));
    };
    expect(changed(0, 9)).toThrow("Invalid network version");
    expect(changed(5, 1)).toThrow("Invalid parent fingerprint");
    expect(changed(9, 1)).toThrow("Invalid index");
    // Byte 45 is the zero that must precede the 32 bytes of a private key.
    expect(changed(45, 1)).toThrow("Invalid private key");
  });
});

describe("BIP39", () => {
  test.each([
    [
      "00000000000000000000000000000000",
      "abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about",
      "c55257c360c07c72029aebc1b53c05ed0362ada38ead3e3e9efa3708e53495531f09a6987599d18264c1e1c92f2cf141630c7a3c4ab7c81b2f001698e7463b04",
    ],
    [
      "7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f7f",
      "legal winner thank year wave sausage worth useful legal winner thank yellow",
      "2e8905819b8723fe2c1d161860e5ee1830318dbf49a83bd451cfb8440c28bd6fa457fe1296106559a3c80937a1c1069be3a3a5bd381ee6260e8d9739fce1f607",
    ],
    [
      "ffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff",
      `${"zoo ".repeat(23)}vote`,
      "dd48c104698c30cfe2b6142103248622fb7bb0ff692eebb00089b32d22484e1613912f0a5b694407be899ffd31ed3992c456cdf60f5d4564b8ba3f05a69890ad",
    ],
  ])("published vector %#", (entropy, phrase, seed) => {
    // 16 bytes of entropy and 4 checksum bits make 132 bits, or 12 words of 11 bits; 32 bytes and
    // 8 bits make 24 words.
    expect(bip39.entropyToMnemonic(entropy)).toBe(phrase);
    expect(bip39.mnemonicToEntropy(phrase)).toBe(entropy);
    // The published seeds were made with this passphrase; another one, or none, gives a different
    // seed.
    expect(hex(bip39.mnemonicToSeedSync(phrase, "TREZOR"))).toBe(seed);
  });

  test("the English word list is the published one", () => {
    // The expected hash covers the list with a line break after each word, including the last.
    const list = bip39.wordlists.english.map((word) => `${word}\n`).join("");
    expect(hex(crypto.sha256(list))).toBe("2f5eed53a4727b4bf8880d8f3f199efc90e58503646d9ff8eff3a2ed3b24dbda");
  });

  test("makes phrases of 12 to 24 words", () => {
    expect(bip39.generateMnemonic().split(" ")).toHaveLength(12);
    const phrase = bip39.generateMnemonic(256);
    expect(phrase.split(" ")).toHaveLength(24);
    expect(bip39.validateMnemonic(phrase)).toBe(true);
    // 100 is not a multiple of 32, and 288 is one but exceeds the maximum of 256.
    for (const strength of [100, 288]) expect(() => bip39.generateMnemonic(strength)).toThrow("Invalid entropy");
  });

  test("refuses invalid phrases", () => {
    const phrase = bip39.entropyToMnemonic(new Uint8Array(16));
    // Twelve times "abandon" has a valid length and only known words, so the checksum alone can
    // refuse it.
    expect(() => bip39.mnemonicToEntropy(phrase.replace("about", "abandon"))).toThrow("Invalid mnemonic checksum");
    // In order: no words, eleven words because the cut removes "abandon " with its space, an empty
    // word between two spaces, and a word outside the list.
    for (const wrong of ["", phrase.slice(8), phrase.replace(" ", "  "), phrase.replace("about", "kavro")])
      expect(bip39.validateMnemonic(wrong)).toBe(false);
  });
});

describe("signatures", () => {
  test.each([
    [
      1n,
      "Satoshi Nakamoto",
      "934b1ea10a4b3c1757e2b0c017d0b6143ce3c9a7e6a4a49860d7a6ab210ee3d82442ce9d2b916064108014783e923ec36b49743e2ffa1c4496f01a512aafd9e5",
    ],
    [
      1n,
      "All those moments will be lost in time, like tears in rain. Time to die...",
      "8600dbd41e348fe5c9465ab92d23e3db8b98b873beecd930736488696438cb6b547fe64427496db33bf66019dacbf0039c04199abb0122918601db38a72cfc21",
    ],
    [
      0xfffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364140n,
      "Satoshi Nakamoto",
      "fd567d121db66e382991534ada77a6bd3106f0a1098c231e47993447cd6af2d06b39cd0eb1bc8603e159ef5c20a5c8ad685a45b06ce9bebed3f153d10d93bed5",
    ],
  ])("RFC 6979 for secp256k1: %s, %s", (privateKey, message, signature) => {
    // Padding to 64 digits is needed because 1n gives the single digit "1", while a key must have
    // 32 bytes.
    const pair = ECPair.fromPrivateKey(bytes(privateKey.toString(16).padStart(64, "0")));
    const hash = crypto.sha256(message);
    // The nonce follows from the key and the hash, so signing is repeatable and the exact bytes
    // can be compared.
    expect(hex(pair.sign(hash))).toBe(signature);
    expect(pair.verify(hash, bytes(signature))).toBe(true);
    expect(pair.verify(crypto.sha256(`${message}!`), bytes(signature))).toBe(false);
    // With `lowR` the signature is made again until the first byte of r is below 0x80, so it may
    // differ from the published one.
    expect(pair.sign(hash, true)[0]).toBeLessThan(0x80);
  });

  test("encodes and decodes DER (BIP66)", () => {
    // a leading zero bit set in r, and leading zero bytes in s
    const raw = bytes(`${"80".padEnd(64, "1")}${"7f".padStart(64, "0")}`);
    const encoded = script.signature.encode(raw, 0x01);
    // r starts with 0x80 and gets a zero byte in front, or it would read as negative: 33 bytes, or
    // 0x21. s shrinks to the single byte 7f. The sequence length is 2 + 33 + 2 + 1 = 38, or 0x26,
    // and the last 01 is the hash type.
    expect(hex(encoded)).toBe(`3026022100${"80".padEnd(64, "1")}02017f01`);
    // Decoding must drop the padding of r and restore the leading zeros of s, so that both have 32
    // bytes again.
    expect(script.signature.decode(encoded)).toEqual({ signature: raw, hashType: 1 });
  });

  test.each([
    ["30", "DER sequence length is too short"],
    ["ff060201010201ff", "Expected DER sequence"],
    ["300702010102010100", "S length is invalid"],
    ["3006ff0101020101", "Expected DER integer"],
    ["3006020101ff0101", "Expected DER integer (2)"],
    ["3006020001020101", "R length is zero"],
    ["3006020181020101", "R value is negative"],
    ["3006020101020181", "S value is negative"],
    ["300702020001020101", "R value excessively padded"],
    ["300702010102020001", "S value excessively padded"],
  ])("refuses the DER form %s", (der, message) => {
    // The 01 added here is the hash type, which `decode` takes off before it reads the DER part.
    expect(() => script.signature.decode(bytes(`${der}01`))).toThrow(message);
  });
});

describe("addresses and key pairs", () => {
  const pair = ECPair.fromPrivateKey(new Uint8Array(32).fill(1));

  test("the platform's versions", () => {
    // The hash of zeros is enough for the script address, as its first letter comes from the
    // version byte.
    const [own, scriptHash] = [payments.p2pkh({ pubkey: pair.publicKey }), payments.p2sh({ hash: new Uint8Array(20) })];
    expect(own.address).toMatch(/^P.{33}$/);
    expect(scriptHash.address).toMatch(/^Z.{33}$/);
    // Address to script and script to address are tested separately, one on each kind.
    expect(hex(address.toOutputScript(own.address!))).toBe(hex(own.output!));
    expect(address.fromOutputScript(scriptHash.output!)).toBe(scriptHash.address);
  });

  test("the test network is chosen when the library is loaded", async () => {
    vi.stubGlobal("testhalvora", true);
    // Clears the module cache so that the import below runs the modules again with the flag set.
    // The `ECPair` imported at the top keeps the network of the first load.
    vi.resetModules();
    const library = await import("./index");
    // Removing the flag here does not change `library`, whose network is already chosen.
    vi.unstubAllGlobals();
    expect(library.payments.p2pkh({ pubkey: pair.publicKey }).address).toMatch(/^T.{33}$/);
    // The text is written by the second library and read by the first, whose WIF version differs.
    expect(() => ECPair.fromWIF(library.ECPair.fromPrivateKey(pair.privateKey!).toWIF())).toThrow(
      "Invalid network version",
    );
  });

  test("segregated-witness addresses (BIP173)", () => {
    const text = "bc1qw508d6qejxtdg4y5r3zarvary0c5xw7kv8f3t4";
    // 00 is the witness version and 14 the push of 20 bytes, the key hash.
    expect(hex(address.toOutputScript(text))).toBe("0014751e76e8199196d454941c45d1b3a323f1433bd6");
    expect(address.fromOutputScript(address.toOutputScript(text))).toBe(text);
    // The "tb" prefix belongs to another network, so the address decodes but is refused. The next
    // text is no address in either format, which gives a different error.
    const foreign = "tb1qw508d6qejxtdg4y5r3zarvary0c5xw7kxpjzsx";
    expect(() => address.toOutputScript(foreign)).toThrow(`${foreign} has an invalid prefix`);
    expect(() => address.toOutputScript("nobody")).toThrow("nobody has no matching Script");
  });

  test("WIF keeps the key, and refuses a changed letter", () => {
    const wif = bip32.fromSeed(new Uint8Array(32)).toWIF();
    // A compressed key takes 38 bytes before base58: version, 32 bytes of key, compression flag
    // and 4 bytes of checksum.
    expect(wif).toHaveLength(52);
    expect(ECPair.fromWIF(wif).toWIF()).toBe(wif);
    // The new last letter is also a base58 character and always differs from the old one, so the
    // text stays readable but its checksum no longer matches.
    expect(() => ECPair.fromWIF(`${wif.slice(0, -1)}${wif.endsWith("1") ? "2" : "1"}`)).toThrow();
  });

  test("neither errors nor logs show a private key", () => {
    const zero = new Uint8Array(32);
    // The private key consists of 32 bytes of 1, which would appear as "1, 1, 1" in a printed
    // array or "0101" in hex. The name `privateKey` must not appear either.
    for (const text of [inspect(pair), JSON.stringify(pair), inspect(bip32.fromSeed(new Uint8Array(16)))])
      expect(text).not.toMatch(/1, 1, 1|0101|privateKey/i);
    // The anchors ^ and $ compare the whole message, so a value added to it would fail the test.
    expect(() => ECPair.fromPrivateKey(zero)).toThrow(/^Private key not in range \[1, n\)$/);
    expect(() => ECPair.fromPrivateKey(new Uint8Array(31).fill(9))).toThrow(
      /^Expected 32 bytes for private key, got 31$/,
    );
    // The platform's own version, not the 0x80 of `bitcoinKeys`, which is a copy and leaves the
    // shared network object as it was.
    expect(networks.bitcoin.wif).toBe(0x21);
  });

  test("point arithmetic agrees with scalar arithmetic", () => {
    const [a, b] = [new Uint8Array(32).fill(3), new Uint8Array(32).fill(5)];
    const point = ecc.pointFromScalar(a);
    // Adding the points of a and b must give the point of a + b; the next line reaches the same
    // point from a scalar.
    expect(ecc.pointAdd(point, ecc.pointFromScalar(b))).toEqual(ecc.pointFromScalar(ecc.privateAdd(a, b)!));
    expect(ecc.pointAddScalar(point, b)).toEqual(ecc.pointFromScalar(ecc.privateAdd(a, b)!));
    // Multiplying a's point by b and b's point by a both give the point of a times b.
    expect(ecc.pointMultiply(point, b)).toEqual(ecc.pointMultiply(ecc.pointFromScalar(b), a));
    // a - a is 0, which is no valid private key, and multiplying by 0 gives the point at infinity.
    // Both have no byte form here, so the result is null.
    expect(ecc.privateSub(a, a)).toBeNull();
    expect(ecc.pointMultiply(point, new Uint8Array(32))).toBeNull();
  });
});

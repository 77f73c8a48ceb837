/** Creates many posts or channels, to test long lists. */
import { ECPair, payments } from "#entities/platform/chain/index";
import type { Chain } from "./chain.ts";

const HOUR = 3600;

function write(chain: Chain, author: string, caption: string, time: number): void {
  const data = {
    c: caption,
    m: "One of many.",
    u: "",
    t: ["many"],
    i: [],
    s: { v: "p" },
    txidEdit: "",
    txidRepost: "",
  };
  chain.publish(author, { kind: "share", data }, time);
}

export function writeMany(chain: Chain, author: string, posts: number): void {
  for (let i = posts; i > 0; i--) write(chain, author, `Post ${posts - i + 1}`, chain.time - i * HOUR);
  chain.mine();
}

export function followMany(chain: Chain, reader: string, channels: number): void {
  const known = chain.social.profiles.size;
  for (let i = 1; i <= channels; i++) {
    const keys = ECPair.makeRandom();
    const address = payments.p2pkh({ pubkey: keys.publicKey }).address!;
    chain.keys.set(address, keys);
    const profile = { n: `Channel ${known + i}`, l: "en", a: "", s: "", i: "", b: "[]", r: "", k: "" };
    chain.publish(address, { kind: "userInfo", data: profile });
    chain.publish(reader, { kind: "subscribe", data: { address } });
    write(chain, address, `News of channel ${known + i}`, chain.time - i * HOUR);
  }
  chain.mine();
}

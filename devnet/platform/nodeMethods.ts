/** The RPC methods of a node. Parameters are positional. */
import { classify, script, Transaction } from "#entities/platform/chain/index";
import type { Chain } from "./chain.ts";
import { MalformedCall, NodeError, UNKNOWN_TRANSACTION } from "./errors.ts";
import { missedNotifications } from "./notifications.ts";
import { feedMethods } from "./feedMethods.ts";
import { paymentMethods } from "./paymentMethods.ts";
import { commentRecord, encoded, postRecord, profileRecord } from "./nodeRecords.ts";
import { listOf, textOf } from "./parameters.ts";
import { COIN, outputsOf, outpointOf } from "./transactions.ts";

export interface NodeCall {
  chain: Chain;
  /** Key of the node that serves the call. */
  node: string;
  parameters: unknown[];
}

type Method = (chain: Chain, parameters: any[], node: string) => unknown; // methods check the types where it matters

function rawTransaction(chain: Chain, txid: string, isVerbose: boolean) {
  const known = chain.transactions.get(txid);
  if (!known) throw new NodeError(UNKNOWN_TRANSACTION, "No such mempool or blockchain transaction");
  if (!isVerbose) return known.hex;
  const parsed = Transaction.fromHex(known.hex);
  return {
    txid,
    height: known.height ?? undefined,
    confirmations: chain.confirmations(known),
    time: known.time,
    vin: parsed.ins.map((input) => {
      const [spentId, vout] = outpointOf(input).split(":");
      const asm = script.toASM(input.script);
      return { txid: spentId, vout: Number(vout), address: known.author, scriptSig: { asm } };
    }),
    vout: outputsOf(parsed).map((output) => ({
      n: output.vout,
      value: output.value / COIN,
      scriptPubKey: {
        hex: output.script,
        type: classify.output(Buffer.from(output.script, "hex")),
        addresses: output.address || !output.value ? [output.address] : [],
      },
    })),
  };
}

const methods: Record<string, Method> = {
  ...feedMethods,
  ...paymentMethods,
  getnodeinfo: (chain) => ({ height: chain.height, time: chain.time, lastblock: { height: chain.height } }),

  getuseraddress: ({ social }, [name]) => {
    const profile = social.byName(textOf(name, "name"));
    return profile ? [{ name: profile.data.n, address: profile.address }] : [];
  },
  getuserstate: ({ social }, [address]) => {
    const profile = social.profiles.get(textOf(address, "address"));
    return profile ? { address: profile.address, user_reg_date: profile.regdate } : [];
  },
  getaccountsetting: ({ social }, [address]) => social.settings.get(textOf(address, "address")) ?? {},
  getpostscores: ({ social }, [postId]) =>
    social.ratings(textOf(postId, "post")).map(({ address, value }) => ({ posttxid: postId, address, value })),
  getuserprofile: (chain, [addresses]) =>
    listOf(addresses, "addresses").flatMap((address) => {
      const profile = chain.social.profiles.get(address);
      return profile ? profileRecord(chain, profile) : [];
    }),
  searchusers: ({ social }, [query, type]) => {
    if (type !== "users") throw new MalformedCall('the second parameter must be "users"');
    const text = textOf(query, "query").toLowerCase();
    return [...social.profiles.values()]
      .filter(({ address, data }) => address.toLowerCase() === text || String(data.n).toLowerCase().includes(text))
      .map(({ address, data }) => ({ address, name: encoded(data.n), i: data.i }));
  },

  txunspent: (chain, [addresses, least = 1, most = 9_999_999]) =>
    chain
      .unspent(listOf(addresses, "addresses"))
      .filter(({ confirmations }) => confirmations >= least && confirmations <= most)
      .map(({ txid, vout, address, value, script: scriptPubKey, confirmations, payload }) => {
        const amounts = { amount: value / COIN, amountSat: value };
        return {
          txid,
          vout,
          address,
          ...amounts,
          scriptPubKey,
          confirmations,
          coinbase: false,
          coinstake: false,
          halvtx: payload,
        };
      }),
  getaddressinfo: (chain, [address]) => {
    const mined = chain.unspent([textOf(address, "address")]).filter(({ confirmations }) => confirmations > 0);
    return { address, balance: mined.reduce((sum, { value }) => sum + value, 0) / COIN };
  },
  estimatesmartfee: (_chain, [blocks]) => ({ feerate: 0.00001, blocks }),
  estimateSmartFee: (_chain, [blocks]) => ({ feerate: 0.00001, blocks }),

  sendrawtransaction: (chain, [hex]) => chain.send(textOf(hex, "hex")),
  sendrawtransactionwithmessage: (chain, [hex, data, kind]) => {
    if (typeof data !== "object" || data === null) throw new MalformedCall("the record must be an object");
    return chain.send(textOf(hex, "hex"), { kind: textOf(kind, "kind"), data });
  },
  getrawtransaction: (chain, [txid, verbose]) => rawTransaction(chain, textOf(txid, "txid"), Boolean(verbose)),

  getmissedinfo: (chain, [address, height, count = 30], node) =>
    missedNotifications(chain, textOf(address, "address"), Number(height), Number(count), node),

  getsubscribeschannels: (chain, [address, height, page = 0, size = 20]) => {
    const channels = chain.social
      .followedBy(textOf(address, "address"))
      .flatMap((author) => {
        const profile = chain.social.profiles.get(author);
        const [newest] = chain.social.postsOf(author, height || undefined);
        return profile ? { profile, newest } : [];
      })
      .toSorted((a, b) => (b.newest?.time ?? 0) - (a.newest?.time ?? 0))
      .slice(page * size, (page + 1) * size)
      .map(({ profile, newest }) => ({
        address: profile.address,
        name: encoded(profile.data.n),
        avatar: profile.data.i,
        lastContent: newest ? postRecord(chain, newest, address) : null,
      }));
    return { height: chain.height, channels };
  },
  getprofilefeed: (chain, parameters) => {
    if (parameters.length !== 11 && parameters.length !== 14) throw new MalformedCall("expected 11 or 14 parameters");
    const [height, start, count] = parameters;
    const posts = chain.social.postsOf(textOf(parameters[10], "address"), height || undefined);
    const last = posts.findIndex(({ id }) => id === start);
    if (start && last < 0) return []; // the post is deleted, so no page follows it
    return posts.slice(last + 1, last + 1 + (Number(count) || 10)).map((post) => postRecord(chain, post));
  },
  getrawtransactionwithmessagebyid: (chain, [ids]) =>
    listOf(ids, "ids").flatMap((id) => {
      const post = chain.social.posts.get(id);
      return post ? postRecord(chain, post) : [];
    }),
  /** `ids` are those of comments, or of posts, for which all comments are returned. */
  getcomments: (chain, [postId, parentId, reader, ids]) =>
    (ids ? listOf(ids, "ids") : [textOf(postId, "post")])
      .flatMap((id) => chain.social.comments.get(id) ?? chain.social.commentsOf(id))
      .filter((comment) => !parentId || comment.data.parentid === parentId)
      .map((comment) => commentRecord(chain, comment, reader)),
  getownscores: ({ social }, [address, postIds, commentIds]) => {
    const own = (id: string) => social.ratings(id).find((rating) => rating.address === address)?.value;
    const scores = (ids: string[], key: string) => ids.map((id) => ({ [key]: id, value: own(id) }));
    const found = [
      ...scores(listOf(postIds, "posts"), "posttxid"),
      ...scores(listOf(commentIds, "comments"), "commentid"),
    ];
    return found.filter(({ value }) => value !== undefined);
  },
};

export const isNodeMethod = (name: string) => Object.hasOwn(methods, name);

export function callNode(name: string, { chain, parameters, node }: NodeCall): unknown {
  return methods[name](chain, parameters, node);
}

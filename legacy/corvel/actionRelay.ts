/** Tells the page's modules, and whoever listens, what became of the signed-in user's records. */
import type { QueueEvents } from "#entities/platform/queue/index";
import { rifticker } from "../lib/index";
import type { Platform } from "./platform";

export interface RelayedAction {
  type: string;
  /** The record as views show it. */
  alias: Record<string, any>;
  status: QueueEvents["actionFiltered"]["status"];
}

type Listener = (relayed: RelayedAction) => void;

const RELAYED = new Set(
  `share upvoteShare cScore comment subscribe subscribePrivate unsubscribe blocking unblocking userInfo contentDelete accSet
   accDel transaction`.split(/\s+/),
);

/** The platform learns from the user's ratings what to recommend. */
function learn({ app, sdk }: Platform, { alias, status }: RelayedAction): void {
  const post = app.hsdk.share.get(alias.share.v);
  if (status !== "relay" || !post) return;
  const value = Number(alias.value.v);
  sdk.memtags.add(post.tags, `l_${post.txid}`, (value - 3) / 2);
  if (value > 4) sdk.recommendations.successRecommendation(post);
}

/** An edit counts at once. If it is refused, the post is again as the chain has it. */
function updatePost({ app }: Platform, { alias, status }: RelayedAction): void {
  if (status !== "rejected") return app.hsdk.showEdits();
  if (!alias.editing) return;
  app.hsdk.share.load(alias.txid, true).catch((error: unknown) => console.warn("[corvel] post not loaded:", error));
}

/** Of the user's own profile: what a record adds to, or takes from. */
const RELATIONS = new Map([
  ["subscribe", ["subscribes", true]],
  ["subscribePrivate", ["subscribes", true]],
  ["unsubscribe", ["subscribes", false]],
  ["blocking", ["blocking", true]],
  ["unblocking", ["blocking", false]],
] as const);

type Alias = RelayedAction["alias"];

function changeRelation({ app }: Platform, type: string, alias: Alias): void {
  const change = RELATIONS.get(type as Parameters<typeof RELATIONS.get>[0]);
  const me = app.hsdk.userInfo.getmyoriginal();
  if (!me || !change) return;
  const [relation, isAdded] = change;
  const known = me.relation(alias.address.v, relation);
  if (isAdded && !known) me.addRelation({ adddress: alias.address.v }, relation);
  if (!isAdded && known) me.removeRelation(known, relation);
}

/** Whom the user follows or blocks counts at once, and in the end as the chain has it. */
async function updateProfile(platform: Platform, { type, alias, status }: RelayedAction): Promise<void> {
  if (type !== "userInfo" && !RELATIONS.has(type as Parameters<typeof RELATIONS.has>[0])) return;
  if (status !== "completed" && status !== "rejected") return changeRelation(platform, type, alias);
  await platform.sdk.user.meUpdate();
  const onTheirWay = platform.app.Actions.getCurrentAccount()?.getActions(undefined, (action) => action.isOnItsWay);
  for (const action of onTheirWay ?? []) changeRelation(platform, action.object.type, action.get()); // not on the chain yet
}

export function relayActions(platform: Platform, listeners: Record<string, Listener | null | undefined>): void {
  platform.app.Actions.on("actionFiltered", ({ action, address, status }) => {
    const { type } = action.object;
    if (status === "completed") platform.app.hsdk.forgetAnswers(); // they lack what was on its way
    if (!RELAYED.has(type) || address !== platform.app.user.address.value) return;
    const relayed = { type, alias: action.get(), status };
    if (type === "share" && (status === "sent" || status === "completed"))
      platform.sdk.videos.unposted.remove(String(relayed.alias.url));
    if (type === "share") updatePost(platform, relayed);
    if (type === "upvoteShare") learn(platform, relayed);
    void updateProfile(platform, relayed);
    rifticker.add(() => Object.values(listeners).forEach((listener) => listener?.(relayed)));
  });
}

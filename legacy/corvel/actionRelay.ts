/** Notifies the older client's modules and its listeners when the state of one of the user's own actions changes. */
import type { QueueEvents } from "#entities/platform/queue/index";
import { rifticker } from "../lib/index";
import type { Platform } from "./platform";

export interface ActionUpdate {
  type: string;
  /** The record in the form that views use. */
  alias: Record<string, any>;
  status: QueueEvents["actionFiltered"]["status"];
}

type Listener = (update: ActionUpdate) => void;

const RELAYED = new Set(
  `share upvoteShare cScore comment subscribe subscribePrivate unsubscribe blocking unblocking userInfo contentDelete accSet
   accDel transaction`.split(/\s+/),
);

/** The user's rating of a post changes what is recommended. */
function updateRecommendations({ app, sdk }: Platform, { alias, status }: ActionUpdate): void {
  const post = app.hsdk.share.get(alias.share.v);
  if (status !== "relay" || !post) return;
  const value = Number(alias.value.v);
  sdk.memtags.add(post.tags, `l_${post.txid}`, (value - 3) / 2);
  if (value > 4) sdk.recommendations.successRecommendation(post);
}

/** An edited post shows at once. If the edit is rejected, the post is loaded again from the chain. */
function updatePost({ app }: Platform, { alias, status }: ActionUpdate): void {
  if (status !== "rejected") return app.hsdk.showEdits();
  if (!alias.editing) return;
  app.hsdk.share.load(alias.txid, true).catch((error: unknown) => console.warn("[corvel] post not loaded:", error));
}

/** Which list of the user's own profile an action changes, and whether it adds to the list. */
const RELATIONS = new Map([
  ["subscribe", ["subscribes", true]],
  ["subscribePrivate", ["subscribes", true]],
  ["unsubscribe", ["subscribes", false]],
  ["blocking", ["blocking", true]],
  ["unblocking", ["blocking", false]],
] as const);

type Alias = ActionUpdate["alias"];

function changeRelation({ app }: Platform, type: string, alias: Alias): void {
  const change = RELATIONS.get(type as Parameters<typeof RELATIONS.get>[0]);
  const me = app.hsdk.userInfo.getmyoriginal();
  if (!me || !change) return;
  const [relation, isAdded] = change;
  const existing = me.relation(alias.address.v, relation);
  if (isAdded && !existing) me.addRelation({ adddress: alias.address.v }, relation); // the nodes' spelling
  if (!isAdded && existing) me.removeRelation(existing, relation);
}

/** A change of the followed or blocked users shows at once. When the action has ended, the profile is loaded from the chain. */
async function updateProfile(platform: Platform, { type, alias, status }: ActionUpdate): Promise<void> {
  if (type !== "userInfo" && !RELATIONS.has(type as Parameters<typeof RELATIONS.has>[0])) return;
  if (status !== "completed" && status !== "rejected") return changeRelation(platform, type, alias);
  await platform.sdk.user.meUpdate();
  const pending = platform.app.Actions.getCurrentAccount()?.getActions(undefined, (action) => action.isOnItsWay);
  for (const action of pending ?? []) changeRelation(platform, action.object.type, action.get()); // not on the chain yet
}

export function notifyOfActions(platform: Platform, listeners: Record<string, Listener | null | undefined>): void {
  platform.app.Actions.on("actionFiltered", ({ action, address, status }) => {
    const { type } = action.object;
    if (status === "completed") platform.app.hsdk.forgetAnswers(); // cached answers lack this action
    if (!RELAYED.has(type) || address !== platform.app.user.address.value) return;
    const update = { type, alias: action.get(), status };
    if (type === "share" && (status === "sent" || status === "completed"))
      platform.sdk.videos.unposted.remove(String(update.alias.url));
    if (type === "share") updatePost(platform, update);
    if (type === "upvoteShare") updateRecommendations(platform, update);
    void updateProfile(platform, update);
    rifticker.add(() => Object.values(listeners).forEach((listener) => listener?.(update)));
  });
}

/** The client SDK: profiles and own ratings, loaded through the node client. */
import type { Api } from "../node/index.ts";
import type { Actions } from "../queue/index.ts";
import { Profiles } from "./profiles.ts";
import { ownRatings } from "./ratings.ts";

export type { RawProfile } from "./profiles.ts";
export type { KnownRating } from "./ratings.ts";

interface SdkApp {
  user: { address: { value: string | null } };
}

export class hSDK {
  readonly userInfo: Profiles;
  readonly myScore: { load(postIds: string[], commentIds?: string[]): ReturnType<typeof ownRatings> };

  constructor({ api, app, actions }: { api: Api; app: SdkApp; actions?: Actions }) {
    const me = () => app.user.address.value;
    this.userInfo = new Profiles(api, me, actions);
    this.myScore = { load: (...ids) => ownRatings(api, me(), ...ids) };
  }
}

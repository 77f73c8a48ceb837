/** The client SDK: profiles and own ratings, loaded through the node client. */
import type { Api } from "#entities/platform/node/index";
import type { Actions } from "#entities/platform/queue/index";
import { Profiles } from "./profiles";
import { ownRatings } from "./ratings";

export type { RawProfile } from "./profiles";
export type { KnownRating } from "./ratings";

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

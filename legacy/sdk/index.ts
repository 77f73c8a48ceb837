/** The older client's SDK: node answers by kind, kept for its pages. The messenger has a smaller one of its own. */
import type { Api } from "../../src/entities/platform/node/index.ts";
import { Profiles } from "../../src/entities/platform/sdk/profiles.ts";

export class hSDK {
  readonly userInfo: Profiles;

  constructor({ api }: { api: Pick<Api, "rpc">; app: object }) {
    this.userInfo = new Profiles(api);
  }
}

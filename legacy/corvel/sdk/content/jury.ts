/** The jury, whose members decide about reported posts. */
import { ModVote } from "#entities/platform/records/index";
import { sitemessage, successCheck } from "../../../toolkit/index";
import type { Platform } from "../../platform";

const MAX_CASES = 1000;

const listOf = (answer: unknown): any[] => (Array.isArray(answer) ? answer : []);

export class Jury {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  getalljury = async (): Promise<any[]> => listOf(await this.#platform.app.api.rpc("getalljury", []));
  getjurymoderators = async (jury: string): Promise<any[]> =>
    listOf(await this.#platform.app.api.rpc("getjurymoderators", [jury]));
  getjuryassigned = (address: string): Promise<any[]> =>
    this.#platform.app.hsdk.jury.getjuryassigned(address).then(listOf, () => []);

  /** Counts the open cases of the signed-in user. */
  getcountforme = (done: (count: number) => void): void => {
    const { app, sdk } = this.#platform;
    app.user.isState((isSignedIn) => {
      if (!isSignedIn || !sdk.user.isjury()) return done(0);
      sdk.node.shares.jury({ page: 0, count: MAX_CASES }, (cases) => done(cases.length));
    });
  };
  updatejurycount = (): void => this.getcountforme((jury) => this.#platform.sdk.newmaterials.update({ jury }));

  /** A verdict of `null` is sent as 0. */
  sendverdict = async (juryCase?: { id: string } | null, verdict?: number | string | null) => {
    const { app, errorHandler } = this.#platform;
    if (!juryCase || verdict === undefined) {
      errorHandler("network");
      throw "network";
    }
    const vote = new ModVote();
    vote.s2.set(juryCase.id);
    vote.i1.set(verdict || 0);
    const action = await app.Actions.addActionAndSendIfCan(vote).catch((error: unknown) => {
      errorHandler(error as string, true);
      throw error;
    });
    successCheck();
    sitemessage(app.localization.e("juryvote_success"));
    app.hsdk.jury.clear();
    return action;
  };
}

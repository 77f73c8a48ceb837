/** Mini-apps that run within the older client. */
import { pretry } from "../../../lib/index";
import type { Platform } from "../../platform";

interface AppQuery {
  id?: string;
  tags?: string[];
  search?: string;
  topHeight?: number;
  pageStart?: number;
  pageSize?: number;
  orderBy?: string;
  orderDesc?: boolean;
}

const READY_CHECK_MS = 500;

export class MiniApps {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  getall = async (query: AppQuery = {}, rpc?: object): Promise<any[]> => {
    const { app } = this.#platform;
    await pretry(() => app.appready, READY_CHECK_MS);
    const parameters = {
      tags: [],
      search: "",
      topHeight: this.#platform.currentBlock,
      pageStart: 0,
      pageSize: 20,
      orderBy: "height",
      orderDesc: true,
      ...query,
    };
    const method = "getapps";
    const answer = await app.hsdk.miniapp.request(() => app.api.rpc(method, parameters, { rpc }), {
      method,
      parameters,
    });
    return Array.isArray(answer) ? answer : [];
  };

  getbyid = async (id: string): Promise<any> => (await this.getall({ id }))[0];
}

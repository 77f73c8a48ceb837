/** Nodes that the user has added on this device, and requests for managing the platform's own nodes. */
import { removeEqual } from "#entities/platform/lib/matching";
import type { Platform } from "../../platform";
import { writeText, readStored } from "../../localStorage";

/** Identified by its host. */
interface UserNode {
  host: string;
  port?: number | string;
  ws?: number | string;
  name?: string;
  addedby?: string;
  date?: Date | string;
}

type Done<T = unknown> = (error: string | false | null, result?: T) => void;
interface Refusal {
  data?: string;
  error?: string;
}

const KEY = "usernodes";

export class UserNodes {
  readonly #platform: Platform;
  userlist: UserNode[] = [];

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  #request(action: string, data: object, reason: (failure: Refusal) => string | undefined, done?: Done): void {
    this.#platform.app.ajax!.api({
      action,
      data,
      signature: true,
      success: (answer: { data?: unknown }) => done?.(false, answer.data),
      fail: (failure?: Refusal) => done?.(reason(failure ?? {}) || "Undefined Error"),
    });
  }

  createproxy = (node: UserNode, done?: Done): void =>
    this.#request("nodes.create", node, ({ data, error }) => data || error, done);

  updateproxy = (node: UserNode & { stable?: unknown; statistic?: unknown }, done?: Done): void => {
    const { stable: _stable, statistic: _statistic, ...fields } = node;
    this.#request("nodes.update", fields, ({ data, error }) => data || error, done);
  };

  revokeproxy = (node: UserNode, done?: Done): void => {
    const revoked: Done = (error, result) => {
      if (!error) removeEqual(this.#platform.nodes ?? [], { host: node.host });
      done?.(error, result);
    };
    this.#request("nodes.revoke", node, ({ data, error }) => error || data, revoked);
  };

  #find = ({ host }: UserNode) => this.userlist.find((existing) => existing.host === host);

  createlocally = (node: UserNode, done?: Done<UserNode>): void => {
    this.load();
    if (this.#find(node)) return done?.(this.#platform.app.localization.e("e13292"));
    Object.assign(node, { addedby: this.#platform.sdk.address.hvra()?.address, date: new Date() });
    this.userlist.unshift(node);
    this.#store(done, node);
  };

  updatelocally = (node: UserNode, done?: Done<UserNode>): void => {
    this.load();
    const existing = this.#find(node);
    if (!existing) return done?.(`${this.#platform.app.localization.e("e13293")} /ul100`);
    Object.assign(existing, { ws: node.ws, port: node.port, name: node.name });
    this.#store(done, existing);
  };

  revokelocally = ({ host }: UserNode, done?: Done): void => {
    this.load();
    removeEqual(this.userlist, { host });
    this.#store(done);
  };

  /** If the storage is full, the change is undone and reported. */
  #store<T>(done?: Done<T>, result?: T): void {
    try {
      localStorage.setItem(KEY, this.#text());
    } catch (error) {
      console.warn("[corvel] nodes not stored:", error);
      this.load();
      return done?.(`${this.#platform.app.localization.e("e13293")} /storage`);
    }
    done?.(null, result);
  }

  /** Called before every change, since other tabs may have changed the list. */
  load = (): void => {
    const { list } = readStored<{ list?: UserNode[] }>(KEY, {});
    this.userlist = Array.isArray(list) ? list : [];
  };

  #text = (): string => JSON.stringify({ list: this.userlist });
  save = (): void => writeText(KEY, this.#text());
}

import { HCRYPTO_KEY_COUNT, type MemberKeys } from "#entities/chat/crypto/index";
import type { ChatDatabase } from "#entities/chat/db/index";
import { withTimeout } from "#shared/lib/timeout";

const CONFIRMING_MS = 8000;
const WITNESSES = 2;

const rowKey = ({ id }: MemberKeys) => `keys:${id}`;

/**
 * The encryption keys that people were first seen with stay in use: a proxy could name its own for somebody and read what is
 * written to them. Others are taken when two proxies name the same.
 */
export class KnownKeys {
  constructor(
    private readonly db: ChatDatabase,
    /** What each of the proxies says. */
    private readonly askAll: (ids: string[]) => Promise<MemberKeys[][]>,
  ) {}

  /** The same people with the keys to use for them. */
  async settle(named: MemberKeys[]): Promise<MemberKeys[]> {
    const rows = await this.db.syncState.bulkGet(named.map(rowKey));
    const settled = named.map((user, i) => ({ ...user, keys: (rows[i]?.value as string[] | undefined) ?? user.keys }));
    const isComplete = ({ keys }: MemberKeys) => keys.length >= HCRYPTO_KEY_COUNT;
    const first = named.filter((user, i) => !rows[i] && isComplete(user));
    const changed = named.filter((user, i) => isComplete(user) && user.keys.join() !== settled[i].keys.join());
    const confirmed = changed.length ? await this.#confirmed(changed) : [];
    await this.db.syncState.bulkPut([...first, ...confirmed].map((user) => ({ key: rowKey(user), value: user.keys })));
    return settled.map((user) => confirmed.find(({ id }) => id === user.id) ?? user);
  }

  async #confirmed(users: MemberKeys[]): Promise<MemberKeys[]> {
    const asking = this.askAll(users.map(({ id }) => id));
    const answers = await withTimeout(asking, CONFIRMING_MS, "other proxies").catch(() => []);
    const agrees = (answer: MemberKeys[], { id, keys }: MemberKeys) =>
      answer.some((user) => user.id === id && user.keys.join() === keys.join());
    return users.filter((user) => {
      const isConfirmed = answers.filter((answer) => agrees(answer, user)).length >= WITNESSES;
      if (!isConfirmed) console.warn("[hcrypto] a proxy alone names other keys for", user.id);
      return isConfirmed;
    });
  }
}

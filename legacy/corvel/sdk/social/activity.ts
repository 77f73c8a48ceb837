/** The user's recent interactions with other accounts, and recent searches. Recommendations are based on them. */
import { bytesToHex } from "@noble/hashes/utils.js";
import { bitcoin } from "#entities/platform/chain/index";
import { AccountRecord } from "../../accountRecord";
import type { Platform } from "../../platform";

interface Person {
  name: string;
  address: string;
  image: string;
  subscribes_count?: number;
  subscribers_count?: number;
  /** The sum of the user's ratings and the watched parts of videos. */
  value?: number;
}

export interface ActivityEntry {
  /** The name or the searched text, in lower case. */
  index: string;
  /** The address, or the hash of the searched text. */
  id: string;
  type: "user" | "str" | "tags";
  data: Partial<Person> | { value: string };
  /** In seconds, by the chain's clock. */
  date: number;
}

type PersonEntry = ActivityEntry & { data: Person };
type NewEntry = { index?: string; id?: string; value?: string | number } & Partial<Omit<Person, "value">>;

const MAX_ENTRIES = 300;
/** Users choose the URLs of their pictures themselves. */
const MAX_IMAGE_URL_LENGTH = 500;
/** Interactions that don't show that the user likes an account. */
const NEUTRAL_KINDS = ["visited", "search", "transaction"];
/** Interactions that have a value, such as a rating. */
const RATED_KINDS = ["like", "video"];

const page = globalThis as { testhalvora?: boolean };

const isPerson = (entry: ActivityEntry): entry is PersonEntry => entry.type === "user";
const byDate = (a: ActivityEntry, b: ActivityEntry) => b.date - a.date;

export class Activity {
  readonly #platform: Platform;
  readonly #stored: AccountRecord<{ activity: Record<string, ActivityEntry[]> }>;
  readonly points: { users: Record<string, number | undefined> } = {
    users: { like: 50, clike: 20, search: 30, subscribe: 100, visited: 20, transaction: 20, video: 30 },
  };
  /** Set to false once recommended accounts were loaded. */
  allowRequestAfterFive = true;

  constructor(platform: Platform) {
    this.#platform = platform;
    this.#stored = new AccountRecord(
      platform,
      () => (page.testhalvora ? "latestactivity_test" : "latestactivity"),
      () => ({ activity: {} }),
    );
  }

  key = (): string => this.#stored.key();

  /** Entries by kind, newest first. */
  get latest(): Record<string, ActivityEntry[]> {
    return this.#stored.value.activity;
  }

  forget = (): void => this.#stored.forget();
  save = (): void => this.#stored.save();
  load = (done?: () => void): void => {
    this.#stored.forget();
    this.filladdressstorage();
    done?.();
  };
  clear = (): void => {
    this.#stored.value.activity = {};
    this.save();
  };

  filladdressstorage = (): void => {
    const { nameaddressstorage } = this.#platform.sdk.users;
    for (const { index, id } of Object.values(this.latest).flat().filter(isPerson)) nameaddressstorage[index] = id;
  };

  /** Adds an entry, or replaces the one of the same person or text. Returns what is missing in an invalid entry. */
  add = (kind: string, type: ActivityEntry["type"], newEntry: NewEntry): "index" | "id" | "validation" | undefined => {
    const { index, id, value, ...person } = newEntry;
    if (!index) return "index";
    if (!id) return "id";
    const { name, address, image, subscribes_count, subscribers_count } = person;
    const isUser = type === "user";
    if (isUser ? !name || !address || !image : !value) return "validation";

    const list = (this.latest[kind] ??= []);
    const data: ActivityEntry["data"] = isUser
      ? { name, address, image: image!.length > MAX_IMAGE_URL_LENGTH ? "" : image, subscribes_count, subscribers_count }
      : { value: String(value) };
    if (isUser && RATED_KINDS.includes(kind)) {
      // a rating is added to the earlier ones of the same person
      const previous = list.find((entry) => entry.id === id)?.data;
      data.value = Number(value ?? 0) + (previous ? Number(previous.value) || 1 : 0);
    }
    const entry = { index, id, type, data, date: this.#platform.currentTime() };
    const others = list.filter((other) => other.id !== id && other.index !== index);
    this.latest[kind] = [entry, ...others.toSorted(byDate)].slice(0, MAX_ENTRIES); // merged entries of other tabs are unsorted
    this.save();
    if (isUser && !NEUTRAL_KINDS.includes(kind)) this.#platform.sdk.recommendations.scheduler();
    return undefined;
  };

  adduser = (kind: string, address?: string | null, value?: number | string): void => {
    if (!address) return;
    const { app } = this.#platform;
    const me = app.user.address.value;
    const record = () => {
      const profile = app.hsdk.userInfo.get(address);
      if (!profile || app.user.address.value !== me) return; // another account may have signed in since
      const { name, image, subscribers_count, subscribes_count } = profile;
      const person = { name, address, image, subscribers_count, subscribes_count };
      this.add(kind, "user", { ...person, id: address, index: name.toLowerCase(), value: Number(value) || 0 });
    };
    void this.#platform.sdk.users.get([address], record, true);
  };

  #addSearch(type: "str" | "tags", value: string): void {
    const id = bytesToHex(bitcoin.crypto.hash256(value));
    this.add("search", type, { id, index: value.toLowerCase(), value });
  }
  addsearch = (text: string): void => this.#addSearch("str", text);
  addtagsearch = (tag: string): void => this.#addSearch("tags", tag);

  /** Returns a list, or only the newest entry if there is no `count`. */
  getlatest = (
    kinds: string[],
    type: ActivityEntry["type"],
    count?: number,
  ): ActivityEntry[] | ActivityEntry | undefined => {
    const entries = kinds.flatMap((kind) => this.latest[kind] ?? []).filter((entry) => entry.type === type);
    const seen = new Set<string>();
    const unique = entries.toSorted(byDate).filter(({ index }) => !seen.has(index) && seen.add(index));
    return count ? unique.slice(0, count) : unique[0];
  };

  /** Scores how closely the user has interacted with an address. */
  has = (table: "users", id: string): { activities: { k: string; p: number }[]; point: number } => {
    const activities = Object.entries(this.latest)
      .filter(([, entries]) => entries.some((entry) => entry.id === id))
      .map(([k]) => ({ k, p: this.points[table][k] ?? 20 }));
    return { activities, point: activities.reduce((sum, { p }) => sum + p, 1) };
  };

  /** The account with the highest rating by the user. Of several, the one that was rated last. */
  getbestaddress = (): string => {
    const rated = (this.latest.like ?? [])
      .filter(isPerson)
      .filter(({ data }) => Number(data.subscribers_count) + Number(data.subscribes_count));
    const best = Math.max(1, ...rated.map(({ data }) => data.value ?? 0));
    return rated.find(({ data }) => data.value === best)?.data.address ?? "";
  };

  getinterestingUsers = (): { probability: number; address: string }[] => {
    const me = this.#platform.app.user.address.value;
    if (!me) return [];
    const people = new Map<string, { date: number; points: number; value: number }>();
    for (const [kind, entries] of Object.entries(this.latest)) {
      if (NEUTRAL_KINDS.includes(kind)) continue;
      for (const { id, data, date } of entries.filter(isPerson)) {
        if (id === me) continue;
        const { points, value, date: last } = people.get(id) ?? { points: 0, value: 0, date };
        people.set(id, {
          points: points + (this.points.users[kind] ?? 10),
          value: value + (data.value || 1),
          date: Math.max(last, date),
        });
      }
    }
    const dates = [...people.values()].map(({ date }) => date);
    const first = Math.min(...dates);
    const span = Math.max(...dates) - first || 1;
    return [...people].map(([address, { date, points, value }]) => ({
      probability: ((Math.max(value, 1000) + points) * (date - first)) / span,
      address,
    }));
  };
}

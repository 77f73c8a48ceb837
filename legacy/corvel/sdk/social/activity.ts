/** Whom the user has lately dealt with, and what was searched: recommendations are made from it. */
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
  /** How much the user liked or watched of this person. */
  value?: number;
}

export interface ActivityEntry {
  /** The name, or what was searched, in small letters. */
  index: string;
  /** The address, or the hash of what was searched. */
  id: string;
  type: "user" | "str" | "tags";
  data: Partial<Person> | { value: string };
  /** In seconds on the chain's clock. */
  date: number;
}

type PersonEntry = ActivityEntry & { data: Person };
type NewEntry = { index?: string; id?: string; value?: string | number } & Partial<Omit<Person, "value">>;

const MOST = 300;
/** Of a picture: others choose theirs. */
const MAX_ADDRESS_LENGTH = 500;
/** Kinds that say little about whom the user likes. */
const CASUAL = ["visited", "search", "transaction"];
const VALUED = ["like", "video"];

const page = globalThis as { testhalvora?: boolean };

const isPerson = (entry: ActivityEntry): entry is PersonEntry => entry.type === "user";
const byDate = (a: ActivityEntry, b: ActivityEntry) => b.date - a.date;

export class Activity {
  readonly #platform: Platform;
  readonly #stored: AccountRecord<{ activity: Record<string, ActivityEntry[]> }>;
  readonly points: { users: Record<string, number | undefined> } = {
    users: { like: 50, clike: 20, search: 30, subscribe: 100, visited: 20, transaction: 20, video: 30 },
  };
  /** Written by the module for people. */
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

  /** By kind, newest first. */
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

  add = (kind: string, type: ActivityEntry["type"], given: NewEntry): "index" | "id" | "validation" | undefined => {
    const { index, id, value, ...person } = given;
    if (!index) return "index";
    if (!id) return "id";
    const { name, address, image, subscribes_count, subscribers_count } = person;
    const isUser = type === "user";
    if (isUser ? !name || !address || !image : !value) return "validation";

    const list = (this.latest[kind] ??= []);
    const data: ActivityEntry["data"] = isUser
      ? { name, address, image: image!.length > MAX_ADDRESS_LENGTH ? "" : image, subscribes_count, subscribers_count }
      : { value: String(value) };
    if (isUser && VALUED.includes(kind)) {
      const known = list.find((entry) => entry.id === id)?.data;
      data.value = Number(value ?? 0) + (known ? Number(known.value) || 1 : 0);
    }
    const entry = { index, id, type, data, date: this.#platform.currentTime() };
    const others = list.filter((other) => other.id !== id && other.index !== index);
    this.latest[kind] = [entry, ...others.toSorted(byDate)].slice(0, MOST); // other pages' entries come in at the end
    this.save();
    if (isUser && !CASUAL.includes(kind)) this.#platform.sdk.recommendations.scheduler();
    return undefined;
  };

  adduser = (kind: string, address?: string | null, value?: number | string): void => {
    if (!address) return;
    const { app } = this.#platform;
    const me = app.user.address.value;
    const record = () => {
      const profile = app.hsdk.userInfo.get(address);
      if (!profile || app.user.address.value !== me) return; // somebody else is here by now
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

  /** Without a count the newest one by itself. */
  getlatest = (
    kinds: string[],
    type: ActivityEntry["type"],
    count?: number,
  ): ActivityEntry[] | ActivityEntry | undefined => {
    const entries = kinds.flatMap((kind) => this.latest[kind] ?? []).filter((entry) => entry.type === type);
    const seen = new Set<string>();
    const single = entries.toSorted(byDate).filter(({ index }) => !seen.has(index) && seen.add(index));
    return count ? single.slice(0, count) : single[0];
  };

  /** How close the user is to an address. */
  has = (table: "users", id: string): { activities: { k: string; p: number }[]; point: number } => {
    const activities = Object.entries(this.latest)
      .filter(([, entries]) => entries.some((entry) => entry.id === id))
      .map(([k]) => ({ k, p: this.points[table][k] ?? 20 }));
    return { activities, point: activities.reduce((sum, { p }) => sum + p, 1) };
  };

  /** Whom the user likes best: of equals the one liked last. */
  getbestaddress = (): string => {
    const known = (this.latest.like ?? [])
      .filter(isPerson)
      .filter(({ data }) => Number(data.subscribers_count) + Number(data.subscribes_count));
    const best = Math.max(1, ...known.map(({ data }) => data.value ?? 0));
    return known.find(({ data }) => data.value === best)?.data.address ?? "";
  };

  getinterestingUsers = (): { probability: number; address: string }[] => {
    const me = this.#platform.app.user.address.value;
    if (!me) return [];
    const people = new Map<string, { date: number; points: number; value: number }>();
    for (const [kind, entries] of Object.entries(this.latest)) {
      if (CASUAL.includes(kind)) continue;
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

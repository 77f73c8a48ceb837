/** Parses links from other sites that ask for a payment, a sign-in or a post, and validates each field. */
import { bitcoin } from "#entities/platform/chain/index";
import { clearStringXss, hexDecode } from "../../../../lib/index";
import { isScript } from "../../../../lib/links";

interface LinkItem {
  name: string;
  image: string;
  value: number;
  count?: number;
}

/** Amounts are in coins. */
export interface ExternalLink {
  action: string;
  hash: string;
  address?: string;
  description?: string;
  value?: number;
  paymentHash?: string;
  s_url?: string;
  c_url?: string;
  c_url_type?: string;
  host?: string;
  shipmentValue?: number;
  saltValue?: number;
  discount?: number;
  tax?: number;
  email?: true;
  phone?: true;
  anonimus?: true;
  payload?: unknown;
  expired?: number;
  date?: unknown;
  tags?: string[];
  url?: string;
  store?: { name: string; site?: string };
  items?: LinkItem[];
}

const ACTIONS: Record<string, string> = { p: "pay", a: "auth" };
/** Names in a link and the fields they set. Later entries override earlier ones, so short names win over long ones. */
const NAMES: [name: string, field: string][] = [
  ["address", "address"],
  ["description", "description"],
  ["value", "value"],
  ["paymentHash", "paymentHash"],
  ["a", "action"],
  ["ad", "address"],
  ["s", "s_url"],
  ["sv", "shipmentValue"],
  ["c", "c_url"],
  ["ct", "c_url_type"],
  ["e", "email"],
  ["p", "phone"],
  ["an", "anonimus"],
  ["pl", "payload"],
  ["ex", "expired"],
  ["d", "date"],
  ["h", "paymentHash"],
  ["de", "description"],
  ["v", "value"],
  ["sav", "saltValue"],
  ["di", "discount"],
  ["ta", "tax"],
  ["tg", "tags"],
  ["u", "url"],
  ["st", "store"],
  ["i", "items"],
];
const FLAGS = ["email", "phone", "anonimus"];

function fieldValue(field: string, value: any): unknown {
  if (field === "action") return Object.hasOwn(ACTIONS, value) ? ACTIONS[value] : value;
  if (FLAGS.includes(field)) return true;
  if (field === "store") return { name: value.n, site: value.s };
  if (field === "items")
    return Array.isArray(value)
      ? value.map((item) => ({ image: item?.i, name: item?.n, value: item?.v, count: item?.c }))
      : undefined;
  return value;
}

export function expandLink(parsed?: any): Omit<ExternalLink, "hash"> {
  const link = parsed ?? {};
  const fields = NAMES.flatMap(([name, field]) =>
    Object.hasOwn(link, name) && link[name] ? [[field, fieldValue(field, link[name])]] : [],
  );
  return { action: "pay", ...Object.fromEntries(fields) };
}

/** The plain text is tried first, since decoding fails for texts like "10% off". */
function parse(text: string): unknown {
  if (text.startsWith("_")) return JSON.parse(hexDecode(text.slice(1)));
  let lastError: unknown;
  for (const decode of [String, decodeURI, decodeURIComponent])
    try {
      return JSON.parse(decode(text));
    } catch (error) {
      lastError = error;
    }
  throw lastError;
}

/** Each text is cleaned after parsing, since JSON escapes can hide markup. */
function clean<T>(value: T): T {
  if (typeof value === "string") return clearStringXss(value) as T;
  if (Array.isArray(value)) return value.map(clean) as T;
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [clearStringXss(name), clean(inner)])) as T;
}

function removeScriptUrls(link: ExternalLink): void {
  if (isScript(link.url)) delete link.url;
  if (link.store && isScript(link.store.site)) delete link.store.site;
  for (const item of link.items ?? []) if (isScript(item.image)) item.image = "";
  // addresses that are opened or called after the action
  for (const field of ["c_url", "s_url"] as const) if (isScript(link[field])) throw `wrong:${field}:notvalid`;
}

const UNITS_PER_COIN = 100_000_000;
const toUnits = (coins: number) => Math.round(coins * UNITS_PER_COIN);

function toNumber(value: unknown, name: string): number {
  const number = typeof value === "string" && !value.trim() ? NaN : Number(value);
  if (!Number.isFinite(number)) throw `wrong:${name}:nan`;
  return number;
}

/** Converts the field to a number, and returns the amount in units. */
function readAmount(link: ExternalLink, field: "discount" | "tax" | "shipmentValue"): number {
  if (!link[field]) return 0;
  const amount = toNumber(link[field], field);
  if (amount < 0) throw `wrong:${field}:lessthan:0`;
  link[field] = amount;
  return toUnits(amount);
}

/** The salt makes the amounts of payments unique. It needs eight decimals, so the last one must not be 0. */
function readSalt(link: ExternalLink): number {
  if (!link.saltValue) return 0;
  const amount = toNumber(link.saltValue, "saltValue");
  if (amount >= 1) throw "wrong:saltValue:morethan:1";
  if (amount <= -1) throw "wrong:saltValue:lessthan:-1";
  if (!/^-?0\.\d{8}$/.test(String(amount))) throw "wrong:saltValue:8digitsRule";
  link.saltValue = amount;
  return toUnits(amount);
}

/** The sum in units, not in coins. */
function itemsTotal(items: LinkItem[]): number {
  return items.reduce((total, item, i) => {
    if (!item.name) throw `missing:items:${i}:name`;
    if (!item.value) throw `missing:items:${i}:value`;
    item.value = toNumber(item.value, `items:${i}:value`);
    if (item.value < 0) throw `wrong:items:${i}:value:lessthanzero`;
    if (item.count) item.count = toNumber(item.count, `items:${i}:count`);
    item.image ||= "";
    return total + (item.count || 1) * toUnits(item.value);
  }, 0);
}

function checkPayment(link: ExternalLink): void {
  if (!link.address) throw "missing:address";
  if (link.anonimus) for (const field of ["email", "phone", "s_url"] as const) delete link[field];
  try {
    bitcoin.address.fromBase58Check(link.address);
  } catch {
    throw "wrong:address:notvalid";
  }
  link.c_url_type ||= "fetch";
  const { items } = link;
  if (!items?.length && !link.value) throw "missing:valueOritems";
  const cost = items ? itemsTotal(items) : toUnits(toNumber(link.value, "value"));
  const total = cost + readSalt(link) - readAmount(link, "discount") + readAmount(link, "tax");
  readAmount(link, "shipmentValue");
  if (link.store && !link.store.name) throw "missing:store.name";
  if (link.expired) {
    if (!link.date) throw "missing:date";
    link.expired = toNumber(link.expired, "expired");
  }
  if (total <= 0) throw "missing:value";
  link.value = total / UNITS_PER_COIN;
}

/** Throws a code for an invalid or unsafe link. */
export function readLink(hash: string): ExternalLink {
  const parsed = clean(parse(hash));
  const link: ExternalLink = { ...expandLink(parsed), hash };
  removeScriptUrls(link);
  if (link.action === "pay") checkPayment(link);
  if (link.action === "auth") {
    link.c_url_type ||= "fetch";
    if (!link.c_url) throw "missing:c_url";
    link.host = URL.parse(String(link.c_url))?.hostname;
    if (link.host === undefined) throw "wrong:c_url:notvalid";
  }
  if (link.action === "share" && link.tags && !Array.isArray(link.tags)) throw "tags:array";
  return link;
}

/** Which proxies somebody has added and chosen, in the web view's storage. All clients of a page share it. */
import type { ProxyMeta } from "./platformApp";

type Choice = "currentproxy" | "fixednode" | "regproxy";

export function readChoice(name: Choice | "listofproxies"): string | undefined {
  try {
    const text = localStorage.getItem(name);
    return text && text !== "null" ? text : undefined;
  } catch {
    return undefined; // no storage, no choice
  }
}

export function writeChoice(name: Choice | "listofproxies", value: string | undefined): void {
  try {
    localStorage.setItem(name, value ?? "null");
  } catch (error) {
    console.warn("[api] a choice could not be kept:", error);
  }
}

export function readAddedProxies(): ProxyMeta[] {
  try {
    const list: unknown = JSON.parse(readChoice("listofproxies") ?? "[]");
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

export const writeAddedProxies = (list: ProxyMeta[]): void => writeChoice("listofproxies", JSON.stringify(list));

/** The proxies that the user has added and chosen, in local storage. */
import type { ProxyMeta } from "./platformApp";

type Choice = "currentproxy" | "fixednode" | "regproxy";

export function readChoice(name: Choice | "listofproxies"): string | undefined {
  try {
    const text = localStorage.getItem(name);
    return text && text !== "null" ? text : undefined;
  } catch {
    return undefined; // storage is blocked
  }
}

export function writeChoice(name: Choice | "listofproxies", value: string | undefined): void {
  try {
    localStorage.setItem(name, value ?? "null");
  } catch (error) {
    console.warn("[api] a choice could not be stored:", error);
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

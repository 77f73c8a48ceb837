import { MalformedCall } from "./errors.ts";

export function listOf(value: unknown, name: string): string[] {
  if (Array.isArray(value)) return value;
  throw new MalformedCall(`${name} must be a list`);
}

export function textOf(value: unknown, name: string): string {
  if (typeof value === "string" && value) return value;
  throw new MalformedCall(`${name} must be a text`);
}

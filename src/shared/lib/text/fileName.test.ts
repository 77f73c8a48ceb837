import { expect, test } from "vitest";
import { sanitizeFileName } from "./fileName";

test("a malicious name can't block the page, and keeps its extension", () => {
  const start = performance.now();
  expect(sanitizeFileName(`x${". ".repeat(100_000)}\u0001y.pdf`)).toMatch(/^x[. ]+\.pdf$/);
  expect(performance.now() - start).toBeLessThan(1000);
});

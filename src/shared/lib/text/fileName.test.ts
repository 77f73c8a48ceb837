import { expect, test } from "vitest";
import { sanitizeFileName } from "./fileName";

test("a name that is made to hold up the page is read at once, and keeps its extension", () => {
  const start = performance.now();
  expect(sanitizeFileName(`x${". ".repeat(100_000)}\u0001y.pdf`)).toMatch(/^x[. ]+\.pdf$/);
  expect(performance.now() - start).toBeLessThan(1000);
});

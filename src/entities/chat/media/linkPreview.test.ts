import { expect, test, vi } from "vitest";
import { fetchPreview } from "./linkPreview";

test("keeps the server's answers, but no errors", async () => {
  const ask = vi.fn();
  const service = { getUrlPreview: ask };
  ask.mockRejectedValueOnce(new Error("offline")).mockResolvedValueOnce({ imageUrl: "https://boats.example/a.png" });
  await expect(fetchPreview(service, "https://boats.example")).rejects.toThrow("offline");
  // a picture without text is not enough for a preview
  for (let i = 0; i < 2; i++) expect(await fetchPreview(service, "https://boats.example")).toBeNull();
  expect(ask).toHaveBeenCalledTimes(2);

  ask.mockResolvedValueOnce({ title: "Boats", description: "x".repeat(500) });
  const [first, second] = await Promise.all([1, 2].map(() => fetchPreview(service, "https://boats.example/2")));
  expect(first).toMatchObject({ title: "Boats", description: "x".repeat(200) });
  expect(second).toBe(first);
  expect(ask).toHaveBeenCalledTimes(3);
});

import { expect, test } from "vitest";
import { nearestCorner, positionInCorner, previewSize } from "./previewPosition";

test.each([
  ["a wide camera on a phone", 16 / 9, true, { width: 120, height: 68 }, { x: 400 - 132, y: 800 - 160 }],
  ["a wide camera", 16 / 9, false, { width: 160, height: 90 }, { x: 400 - 176, y: 800 - 202 }],
  ["an upright camera", 0.5625, false, { width: 90, height: 160 }, { x: 400 - 106, y: 800 - 272 }],
  ["a very narrow picture", 0.3, false, { width: 64, height: 160 }, { x: 400 - 80, y: 800 - 272 }],
])("the user's own picture doesn't cover the controls: %s", (_, ratio, isNarrow, size, position) => {
  const area = { width: 400, height: 800 };
  expect(previewSize(ratio, isNarrow)).toEqual(size);
  expect(positionInCorner({ right: true, bottom: true }, size, area, isNarrow)).toEqual(position);
});

test("a picture dropped exactly in the middle moves to the lower right corner", () => {
  const [picture, area] = [
    { width: 100, height: 50 },
    { width: 300, height: 250 },
  ];
  expect(nearestCorner({ x: 100, y: 100 }, picture, area)).toEqual({ right: true, bottom: true });
  expect(nearestCorner({ x: 99, y: 99 }, picture, area)).toEqual({ right: false, bottom: false });
});

import { afterEach, expect, it, vi } from "vitest";
import { translate } from "#shared/i18n/index";
import { takeChosenPicture } from "./chosenPicture";
import { useToast } from "../page/toast";

const read = CanvasRenderingContext2D.prototype.getImageData as (...area: unknown[]) => ImageData;
afterEach(() => vi.restoreAllMocks());

function choosePicture(): File | undefined {
  const chosen = new DataTransfer();
  chosen.items.add(new File(["picture"], "me.png"));
  const target = Object.assign(document.createElement("input"), { type: "file", files: chosen.files });
  return takeChosenPicture({ target } as unknown as Event);
}

const distortions: [string, (value: number, i: number) => number, boolean][] = [
  ["the pixels as drawn", (value) => value, true],
  ["pixels with invisible changes", (value) => value ^ 1, true],
  ["noise", (_value, i) => [143, 52, 61, 179][i], false],
  ["white", () => 255, false],
];
it.each(distortions)(
  "a picture is accepted only if the browser lets the page read a canvas, here: %s",
  (_given, distort, isTaken) => {
    vi.spyOn(CanvasRenderingContext2D.prototype, "getImageData").mockImplementation(function (this: unknown, ...area) {
      const pixels = read.apply(this, area);
      pixels.data.set(pixels.data.map(distort));
      return pixels;
    });
    const { message } = useToast();
    message.value = "";
    expect(choosePicture()?.name).toBe(isTaken ? "me.png" : undefined);
    expect(message.value).toBe(isTaken ? "" : translate("profile.canvasHidden"));
  },
);

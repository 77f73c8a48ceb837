/** Some browsers change the colours slightly against fingerprinting. Such a picture still looks right. */
const MAX_DIFFERENCE = 8;
const GREY = [128, 128, 128, 255];

/**
 * Whether the browser returns noise when the page reads a canvas. Tor Browser and others do so against fingerprinting until the user
 * gives permission.
 */
export function isCanvasProtected(
  canvas: HTMLCanvasElement | OffscreenCanvas = document.createElement("canvas"),
): boolean {
  const context = canvas.getContext("2d") as CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;
  context.fillStyle = "#808080";
  context.fillRect(0, 0, 1, 1);
  const { data } = context.getImageData(0, 0, 1, 1);
  return GREY.some((value, i) => Math.abs(value - data[i]) > MAX_DIFFERENCE);
}

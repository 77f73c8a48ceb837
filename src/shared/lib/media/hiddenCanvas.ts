/** Others change what is read by so little that nobody sees it. */
const SLIGHT = 8;
const GREY = [128, 128, 128, 255];

/**
 * Browsers that hide who uses them, such as Tor's, give a page noise in place of what it has drawn, until the person allows
 * it to read that.
 */
export function isCanvasHidden(
  canvas: HTMLCanvasElement | OffscreenCanvas = document.createElement("canvas"),
): boolean {
  const context = canvas.getContext("2d") as CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;
  context.fillStyle = "#808080";
  context.fillRect(0, 0, 1, 1);
  const { data } = context.getImageData(0, 0, 1, 1);
  return GREY.some((value, i) => Math.abs(value - data[i]) > SLIGHT);
}

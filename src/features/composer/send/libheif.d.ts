/** The used part of the package, whose own types don't cover this file. */
declare module "libheif-js/libheif-wasm/libheif-bundle.mjs" {
  interface HeifImage {
    get_width(): number;
    get_height(): number;
    display(pixels: ImageData, onEnd: (pixels: ImageData | null) => void): void;
  }
  const libheif: () => { HeifDecoder: new () => { decode(file: Uint8Array): HeifImage[] } };
  export default libheif;
}

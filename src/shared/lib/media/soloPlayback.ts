/** Only one thing sounds at a time on the whole page. */
let sounding: HTMLMediaElement | undefined;

/** For whoever starts to play with sound: pauses what was heard before. */
export function soundStarts(element: HTMLMediaElement): void {
  if (sounding !== element) sounding?.pause();
  sounding = element;
}

/** For recordings and calls, which nothing may drown. */
export function silence(): void {
  sounding?.pause();
  sounding = undefined;
}

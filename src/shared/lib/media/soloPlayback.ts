/** Lets only one audio or video element of the page play with sound at a time. */
let playing: HTMLMediaElement | undefined;

/** Called when an element starts to play with sound. */
export function pauseOthers(element: HTMLMediaElement): void {
  if (playing !== element) playing?.pause();
  playing = element;
}

/** Called when a recording or a call starts. */
export function pausePlayback(): void {
  playing?.pause();
  playing = undefined;
}

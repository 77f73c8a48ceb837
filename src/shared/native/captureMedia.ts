type Capture = (constraints: MediaStreamConstraints) => Promise<MediaStream>;

let webViewCapture: Capture | undefined;

/** `getUserMedia` for recordings in the page. */
export const captureMedia: Capture = (constraints) =>
  webViewCapture ? webViewCapture(constraints) : navigator.mediaDevices.getUserMedia(constraints);

/** For shells that capture calls natively. The Matrix library then uses `capture`, and recordings still use the web view. */
export function replaceCallCapture(capture: Capture): void {
  const { mediaDevices } = navigator;
  webViewCapture = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = (constraints = {}) => capture(constraints);
}

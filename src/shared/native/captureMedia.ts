type Capture = (constraints: MediaStreamConstraints) => Promise<MediaStream>;

let webViewCapture: Capture | undefined;

/** The way to microphone and camera for what is recorded in the page. */
export const captureMedia: Capture = (constraints) =>
  webViewCapture ? webViewCapture(constraints) : navigator.mediaDevices.getUserMedia(constraints);

/** For shells that capture calls themselves: the Matrix library then asks them, and recordings go on asking the web view. */
export function replaceCallCapture(capture: Capture): void {
  const { mediaDevices } = navigator;
  webViewCapture = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = (constraints = {}) => capture(constraints);
}

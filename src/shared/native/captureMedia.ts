/** The way to microphone and camera for what is recorded in the page. */
export const captureMedia = (constraints: MediaStreamConstraints): Promise<MediaStream> =>
  navigator.mediaDevices.getUserMedia(constraints);

/** People know themselves from the mirror. A camera that does not say where it looks is taken for one at the front. */
export function isFrontCamera(stream: MediaStream | null): boolean {
  const { facingMode = "user" } = stream?.getVideoTracks()[0]?.getSettings() ?? {};
  return !["environment", "left", "right"].includes(facingMode);
}

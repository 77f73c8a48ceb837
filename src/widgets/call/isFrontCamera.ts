/**
 * Whether to mirror the preview, as people know themselves from a mirror. A camera without a direction counts as a front camera.
 */
export function isFrontCamera(stream: MediaStream | null): boolean {
  const { facingMode = "user" } = stream?.getVideoTracks()[0]?.getSettings() ?? {};
  return !["environment", "left", "right"].includes(facingMode);
}

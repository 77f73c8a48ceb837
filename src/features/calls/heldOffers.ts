/**
 * Avoids the rollback of an offer when both sides renegotiate at once, for instance to share a screen and to turn on a
 * camera: in Chromium, it freezes the cameras. The polite side applies its own offer only when the answer arrives, so
 * it has nothing to roll back.
 */
export function holdOffers(connection: RTCPeerConnection): void {
  let held: RTCSessionDescription | undefined;
  const setLocalDescription = connection.setLocalDescription.bind(connection);
  const setRemoteDescription = connection.setRemoteDescription.bind(connection);

  connection.setLocalDescription = async (description) => {
    held = undefined;
    if (description?.type === "offer" && !looksForNewWay(connection, description))
      held = new RTCSessionDescription(description as RTCSessionDescriptionInit);
    else await setLocalDescription(description);
  };
  connection.setRemoteDescription = async (description) => {
    const offer = held;
    held = undefined;
    if (offer && description.type === "answer") await setLocalDescription(offer);
    await setRemoteDescription(description);
  };
  Object.defineProperty(connection, "localDescription", {
    get: () => held ?? connection.pendingLocalDescription ?? connection.currentLocalDescription,
  });
}

/** The browser looks for one only once it has the offer. */
function looksForNewWay({ currentLocalDescription: current }: RTCPeerConnection, { sdp }: { sdp?: string }): boolean {
  const wayOf = (text = "") => /^a=ice-ufrag:.*$/m.exec(text)?.[0];
  return wayOf(sdp) !== wayOf(current?.sdp);
}

/**
 * In Chromium, the rollback of an offer freezes the cameras. It would be needed when both sides renegotiate at once, for
 * instance to share a screen and to turn on a camera. That is why the polite side applies its own offer only when the
 * answer arrives: until then, it has nothing to roll back.
 */
export function deferOffers(connection: RTCPeerConnection): void {
  let deferred: RTCSessionDescription | undefined;
  const setLocalDescription = connection.setLocalDescription.bind(connection);
  const setRemoteDescription = connection.setRemoteDescription.bind(connection);

  connection.setLocalDescription = async (description) => {
    deferred = undefined;
    if (description?.type === "offer" && !isIceRestart(connection, description))
      deferred = new RTCSessionDescription(description as RTCSessionDescriptionInit);
    else await setLocalDescription(description);
  };
  connection.setRemoteDescription = async (description) => {
    const offer = deferred;
    deferred = undefined;
    if (offer && description.type === "answer") await setLocalDescription(offer);
    await setRemoteDescription(description);
  };
  Object.defineProperty(connection, "localDescription", {
    get: () => deferred ?? connection.pendingLocalDescription ?? connection.currentLocalDescription,
  });
}

/** An ICE restart can't be deferred: the browser gathers new candidates only once it has the offer. */
function isIceRestart({ currentLocalDescription: current }: RTCPeerConnection, { sdp }: { sdp?: string }): boolean {
  const ufragOf = (text = "") => /^a=ice-ufrag:.*$/m.exec(text)?.[0];
  return ufragOf(sdp) !== ufragOf(current?.sdp);
}

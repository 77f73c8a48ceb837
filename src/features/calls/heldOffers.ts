/**
 * When both change something at once, a screen and a camera say, one of them has to take the own offer back. Chromium can't do
 * that well: the cameras freeze, and stay so. Who gives way therefore keeps an offer back until it is answered, and has
 * nothing to undo.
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

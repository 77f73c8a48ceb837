/** Tracks for the Matrix library, which needs some, while the shell captures and plays the real ones. */
import { NativeWebRTC } from "#shared/native/nativeWebRtc";

let context: AudioContext | undefined;

function silence(): MediaStreamTrack {
  context ??= new AudioContext();
  const [track] = context.createMediaStreamDestination().stream.getAudioTracks();
  track.enabled = false;
  return track;
}

function blank(): MediaStreamTrack {
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = 1;
  canvas.getContext("2d"); // without one it cannot be captured
  return canvas.captureStream(1).getVideoTracks()[0];
}

export const standInFor = (kind: "audio" | "video"): MediaStreamTrack => (kind === "audio" ? silence() : blank());

/** The library mutes by the track: the real one has to follow. */
function steering(kind: "audio" | "video"): MediaStreamTrack {
  let enabled = true;
  return Object.defineProperty(standInFor(kind), "enabled", {
    get: () => enabled,
    set(value: boolean) {
      if (value !== enabled)
        NativeWebRTC.setLocalTrackEnabled({ kind, enabled: value }).catch((error: unknown) =>
          console.error(`[NativeRTCProxy] ${kind} could not be switched:`, error),
        );
      enabled = value;
    },
  });
}

/** What the library takes for the own microphone and camera. It makes copies for later calls. */
export function ownStream(hasVideo: boolean): MediaStream {
  const stream = new MediaStream([steering("audio"), ...(hasVideo ? [steering("video")] : [])]);
  stream.clone = () => ownStream(hasVideo);
  return stream;
}

export const setStreamId = (stream: MediaStream, id: string): MediaStream =>
  Object.defineProperty(stream, "id", { value: id, configurable: true });

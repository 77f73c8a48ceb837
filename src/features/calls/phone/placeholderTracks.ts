/** Silent and blank media tracks for the Matrix library, while the Android shell captures and plays the real ones. */
import { NativeWebRTC } from "#shared/native/nativeWebRtc";

let context: AudioContext | undefined;

function createSilentTrack(): MediaStreamTrack {
  context ??= new AudioContext();
  const [track] = context.createMediaStreamDestination().stream.getAudioTracks();
  track.enabled = false;
  return track;
}

function createBlankTrack(): MediaStreamTrack {
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = 1;
  canvas.getContext("2d"); // without one it cannot be captured
  return canvas.captureStream(1).getVideoTracks()[0];
}

export const createPlaceholderTrack = (kind: "audio" | "video"): MediaStreamTrack =>
  kind === "audio" ? createSilentTrack() : createBlankTrack();

/** Stands for a track of the shell: when the library sets `enabled` to mute or unmute it, the shell's track follows. */
function createLocalTrack(kind: "audio" | "video"): MediaStreamTrack {
  let enabled = true;
  return Object.defineProperty(createPlaceholderTrack(kind), "enabled", {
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

/** Represents the user's microphone and camera. The library clones the stream for later calls. */
export function createLocalStream(hasVideo: boolean): MediaStream {
  const stream = new MediaStream([createLocalTrack("audio"), ...(hasVideo ? [createLocalTrack("video")] : [])]);
  stream.clone = () => createLocalStream(hasVideo);
  return stream;
}

export const setStreamId = (stream: MediaStream, id: string): MediaStream =>
  Object.defineProperty(stream, "id", { value: id, configurable: true });

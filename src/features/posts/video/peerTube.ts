/** Requests the details of a video from a PeerTube server. */
const TIMEOUT_MS = 5000;
const BEST_RESOLUTION = 720;

interface PeerTubeFile {
  fileUrl?: string;
  resolution?: { id?: number };
}

interface PeerTubeResponse {
  files?: PeerTubeFile[];
  streamingPlaylists?: { files?: PeerTubeFile[] }[];
  previewPath?: string;
  thumbnailPath?: string;
}

const distance = ({ resolution }: PeerTubeFile) => Math.abs((resolution?.id ?? 0) - BEST_RESOLUTION);

/** URL of the file with the best resolution for a phone. */
export function pickPeerTubeFile(files: PeerTubeFile[]): string | undefined {
  const usable = files.filter(({ fileUrl }) => fileUrl && typeof fileUrl === "string");
  return usable.toSorted((a, b) => distance(a) - distance(b))[0]?.fileUrl;
}

export interface PeerTubeVideo {
  /** Undefined if the server has no playable file. */
  file?: string;
  poster: string;
}

export async function fetchPeerTubeVideo(apiUrl: string): Promise<PeerTubeVideo | undefined> {
  try {
    const response = await fetch(apiUrl, { signal: AbortSignal.timeout(TIMEOUT_MS) });
    if (!response.ok) return undefined;
    const { files, streamingPlaylists, previewPath, thumbnailPath }: PeerTubeResponse = await response.json();
    const streamed = () => (streamingPlaylists ?? []).flatMap((playlist) => playlist.files ?? []);
    const file = pickPeerTubeFile(files ?? []) ?? pickPeerTubeFile(streamed());
    const picture = previewPath || thumbnailPath;
    return { file, poster: picture ? new URL(apiUrl).origin + picture : "" };
  } catch {
    return undefined;
  }
}

/** Access to camera and microphone for pages of the older client. In the phone shell, it asks for permission first. */
import { isios } from "#entities/platform/lib/device";

type Answer<T> = (answer: T) => void;
interface AndroidPermissions {
  RECORD_AUDIO: string;
  CAMERA: string;
  checkPermission(name: string, done: Answer<{ hasPermission: boolean }>, fail: Answer<unknown>): void;
  requestPermission(name: string, done: Answer<{ hasPermission: boolean }>, fail: Answer<unknown>): void;
}
interface AudioRoute {
  hasMicrophonePermission(done: Answer<boolean>, fail: Answer<unknown>): void;
  hasCameraPermission(done: Answer<boolean>, fail: Answer<unknown>): void;
}

const page = globalThis as {
  cordova?: { plugins?: { permissions?: AndroidPermissions; audioroute?: AudioRoute } };
  device?: object;
};
const NOT_PERMITTED = "permissions";

async function isPermittedOnIos(kind: "Microphone" | "Camera"): Promise<boolean> {
  const route = page.cordova?.plugins?.audioroute;
  return Boolean(route && (await new Promise<boolean>((done, fail) => route[`has${kind}Permission`](done, fail))));
}

/** Requests the permission if it is missing. A refused camera counts as permitted here; recording fails later then. */
async function isPermittedOnAndroid(kind: "RECORD_AUDIO" | "CAMERA"): Promise<boolean> {
  const permissions = page.cordova?.plugins?.permissions;
  if (!permissions) return false;
  const ask = (operation: "checkPermission" | "requestPermission") =>
    new Promise<{ hasPermission: boolean }>((done, fail) => permissions[operation](permissions[kind], done, fail));
  const status = await ask("checkPermission").catch((error: unknown) => console.error("[media]", error));
  if (status?.hasPermission) return true;
  const { hasPermission } = await ask("requestPermission");
  return hasPermission || kind === "CAMERA";
}

const hasMicrophone = () => (isios() ? isPermittedOnIos("Microphone") : isPermittedOnAndroid("RECORD_AUDIO"));
const hasCamera = async () =>
  isios()
    ? (await isPermittedOnIos("Camera")) && (await isPermittedOnIos("Microphone"))
    : isPermittedOnAndroid("CAMERA");

type LegacyGetUserMedia = (settings: MediaStreamConstraints, done: Answer<MediaStream>, fail: Answer<unknown>) => void;
const LEGACY_NAMES = ["getUserMedia", "webkitGetUserMedia", "mozGetUserMedia", "msGetUserMedia"];

export class MRLMediaCs {
  permissions = async ({ audio, video }: MediaStreamConstraints): Promise<void> => {
    if (!page.cordova || !page.device) return;
    try {
      if (audio && !(await hasMicrophone())) throw NOT_PERMITTED;
      if (video && !(await hasCamera())) throw NOT_PERMITTED;
    } catch (error) {
      console.error("E", error);
      throw NOT_PERMITTED;
    }
  };

  get = async (settings: MediaStreamConstraints): Promise<MediaStream> => {
    await this.permissions(settings);
    if (navigator.mediaDevices) return navigator.mediaDevices.getUserMedia(settings);
    const legacyNavigator = navigator as unknown as Record<string, LegacyGetUserMedia | undefined>;
    const name = LEGACY_NAMES.find((method) => legacyNavigator[method]);
    if (!name) throw new Error("This page can't record");
    return new Promise((done, fail) => legacyNavigator[name]!(settings, done, fail));
  };
}

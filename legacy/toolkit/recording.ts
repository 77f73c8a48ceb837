/** Camera and microphone for pages of the older client. In the phone shell the system is asked first. */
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
const REFUSED = "permissions";

async function isGrantedOnApple(kind: "Microphone" | "Camera"): Promise<boolean> {
  const route = page.cordova?.plugins?.audioroute;
  return Boolean(route && (await new Promise<boolean>((done, fail) => route[`has${kind}Permission`](done, fail))));
}

/** Whether the system has answered: what it has said of a camera, the recording tells. */
async function isGrantedOnAndroid(kind: "RECORD_AUDIO" | "CAMERA"): Promise<boolean> {
  const permissions = page.cordova?.plugins?.permissions;
  if (!permissions) return false;
  const ask = (operation: "checkPermission" | "requestPermission") =>
    new Promise<{ hasPermission: boolean }>((done, fail) => permissions[operation](permissions[kind], done, fail));
  const known = await ask("checkPermission").catch((error: unknown) => console.error("[media]", error));
  if (known?.hasPermission) return true;
  const { hasPermission } = await ask("requestPermission");
  return hasPermission || kind === "CAMERA";
}

const hasMicrophone = () => (isios() ? isGrantedOnApple("Microphone") : isGrantedOnAndroid("RECORD_AUDIO"));
const hasCamera = async () =>
  isios() ? (await isGrantedOnApple("Camera")) && (await isGrantedOnApple("Microphone")) : isGrantedOnAndroid("CAMERA");

type OlderCapture = (settings: MediaStreamConstraints, done: Answer<MediaStream>, fail: Answer<unknown>) => void;
const OLDER_NAMES = ["getUserMedia", "webkitGetUserMedia", "mozGetUserMedia", "msGetUserMedia"];

export class MRLMediaCs {
  permissions = async ({ audio, video }: MediaStreamConstraints): Promise<void> => {
    if (!page.cordova || !page.device) return;
    try {
      if (audio && !(await hasMicrophone())) throw REFUSED;
      if (video && !(await hasCamera())) throw REFUSED;
    } catch (error) {
      console.error("E", error);
      throw REFUSED;
    }
  };

  get = async (settings: MediaStreamConstraints): Promise<MediaStream> => {
    await this.permissions(settings);
    if (navigator.mediaDevices) return navigator.mediaDevices.getUserMedia(settings);
    const older = navigator as unknown as Record<string, OlderCapture | undefined>;
    const name = OLDER_NAMES.find((known) => older[known]);
    if (!name) throw new Error("This page can't record");
    return new Promise((done, fail) => older[name]!(settings, done, fail));
  };
}

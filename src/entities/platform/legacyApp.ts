/**
 * The application object that the older client's scripts expect on the window: options, the signed-in user with keys and
 * request signature, and the few hooks of the old site that they call. `LegacyInstanceBridge` writes the user into it.
 */
import { serverUrl, settings } from "#shared/config/settings";
import { hexEncodeName } from "./hexName";
import { announceAccountChange } from "./accountChange";
import { chainLibrary, type KeyPair } from "./legacy";
import { syncStorage } from "./syncStorage";

/** Proof of identity for the platform's proxies and its notification socket. */
export interface RequestSignature {
  nonce: string;
  signature: string;
  pubkey: string;
  address: string | null;
  v: 1;
}

interface InstanceUser {
  address: { value: string | null };
  keys: (() => KeyPair) | null;
  /** Both are only defined while a user is signed in. */
  getstate?(): 1;
  signature?(target?: string): RequestSignature;
}

const unavailable = (screen: string) => () => Promise.reject(new Error(`${screen}_ui_unavailable`));

const site = serverUrl(settings.platformSite);
const pictures = serverUrl(settings.pictureService);

const user: InstanceUser = { address: { value: null }, keys: null };

export const legacyAppConfig = {
  apiHandlers: { error: () => null, success: () => null },
  menuOpen: () => {},
  mobile: { supportimagegallery: () => null },
  options: {
    address: site,
    /** An id of the device. Here, all installations have the same. */
    device: "953eec7e-3602-b2b6-3071-e83bd96cb5df",
    fingerPrint: "09060d9018477c8090635488729c83",
    firebase: `${site}:8888`,
    fullName: "merelin",
    imageServer: `${pictures}/3/`,
    imageStorage: `${pictures}/3/images/`,
    imageServerup1: `${serverUrl(settings.imageHost)}/up`,
    listofnodes: null,
    listofproxies: settings.proxies,
    localStoragePrefix: "merelin",
    matrix: settings.matrixHost,
    name: settings.platformAppCode,
    nav: { navPrefix: "/" },
    rtc: `${site}:9001/`,
    rtchttp: `${site}:9091`,
    rtcws: `${serverUrl(settings.platformSite, "wss")}:9090`,
    server: `${site}/Shop/AJAXMain.aspx`,
    url: new URL(site).host,
  },
  platform: {
    matrixchat: { link: () => null },
    sdk: { syncStorage, addresses: { storage: { addresses: [], addressesobj: [] } } },
    /** By how many seconds the chain's clock is ahead of this device. */
    timeDifference: 0,
    ui: {
      captcha: unavailable("captcha"),
      support: unavailable("support"),
      edituserinfo: unavailable("edituserinfo"),
    },
    whiteList: settings.reservedNameAddresses,
    /** The old site had a notification socket here; see `chainNotifications.ts` for ours. */
    ws: undefined,
  },
  user,
};

export const signedInAddress = (): string | null => user.address.value;

const hex = (bytes: Uint8Array) => [...bytes].map((byte) => byte.toString(16).padStart(2, "0")).join("");

function sign(keys: KeyPair, target = "halvoraproxy"): RequestSignature {
  const nonce = `date=${new Date().toISOString()},exp=360,s=${hexEncodeName(target)}`;
  return {
    nonce,
    signature: hex(keys.sign(chainLibrary().crypto.sha256(nonce))),
    pubkey: hex(keys.publicKey),
    address: user.address.value,
    v: 1,
  };
}

function setUserAddress(address: string | null): void {
  if (user.address.value === address) return;
  user.address.value = address;
  announceAccountChange(address);
}

export const LegacyInstanceBridge = {
  setTimeDifference(seconds: number): void {
    legacyAppConfig.platform.timeDifference = seconds;
  },

  setUserAddress,

  setUserGetKeyPairFc(getKeyPair: () => KeyPair): void {
    user.keys = getKeyPair;
    user.getstate = () => 1;
    user.signature = (target) => sign(getKeyPair(), target || undefined);
  },

  clearGlobalUser(): void {
    setUserAddress(null);
    user.keys = null;
    delete user.getstate;
    delete user.signature;
  },
};

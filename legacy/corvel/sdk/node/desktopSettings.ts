/** The state of the proxy and the node that the older client's desktop shell runs, and the forms for their settings. */
import { bytesToHex } from "@noble/hashes/utils.js";
import { bitcoin } from "#entities/platform/chain/index";
import { desktopIpc, IpcRequests } from "#entities/platform/node/desktop/ipc";
import { deep } from "../../../lib/index";
import { Parameter, type ParameterOptions } from "../../../toolkit/index";
import { callBackErrorFirst, type ErrorFirst } from "../../callbacks";
import type { Platform } from "../../platform";

type Field = ParameterOptions & { label: string; dbId: string };
/** The groups of a form: the key of each group's label, and its fields. */
type Groups = Record<string, [label: string, fields: string[]]>;
type OnTick = (state: object, isChanged: boolean) => void;

const number = { type: "NUMBER", format: { Precision: 0, groupSeparator: "" } };
const file = { type: "file", upload: {} };

const PROXY_FIELDS: Record<string, Field> = {
  server: { label: "e13302", type: "BOOLEAN", value: false, dbId: "server" },
  serverPortHttps: { label: "e13303", ...number, dbId: "ports.https" },
  serverPortWss: { label: "e13304", ...number, dbId: "ports.wss" },
  serverSslKeyUpload: { label: "e13305", ...file, dbId: "ssl.key" },
  serverSslCertUpload: { label: "e13306", ...file, dbId: "ssl.cert" },
  serverSslPassphrase: { label: "e13307", type: "password", dbId: "ssl.passphrase" },
  serverFirebaseAdminSDK: { label: "e13308", ...file, dbId: "fbk" },
  halvoraAuthTransactionCrane: { label: "e13309", type: "STRING", dbId: "refkey" },
  captchaEnable: { label: "e13310", type: "BOOLEAN", value: true, dbId: "captcha" },
  iplimiterEnable: { label: "e13311", type: "BOOLEAN", value: true, dbId: "iplimiter" },
};
const PROXY_GROUPS: Groups = {
  server: ["e13312", Object.keys(PROXY_FIELDS).slice(0, 6)],
  firebase: ["e13314", ["serverFirebaseAdminSDK"]],
  other: ["e13315", ["halvoraAuthTransactionCrane", "captchaEnable", "iplimiterEnable"]],
};

const NODE_FIELDS: Record<string, Field> = {
  Enable: { label: "e13316", type: "BOOLEAN", value: false, dbId: "Enable" },
  BinPath: { label: "e13317", id: "binPath", type: "FILE_SELECT", dbId: "BinPath" },
  ConfPath: { label: "e13318", id: "confPath", type: "FILE_SELECT", dbId: "ConfPath" },
  DataPath: { label: "e13319", id: "dataPath", type: "FILE_SELECT", dbId: "DataPath" },
  SetPrivateKey: {
    label: "e13320",
    id: "setPrivateKey",
    type: "BUTTON",
    text: "e13321",
    value: "#link_to_wallets",
    dbId: "SetPrivateKey",
  },
  state: { label: "e13322", type: "LABEL", dbId: "control.state" },
  addresses: { label: "e13323", type: "LABEL", dbId: "control.addresses" },
  lastBlock: { label: "e13324", type: "LABEL", value: "-", dbId: "control.lastBlock" },
};
const NODE_GROUPS: Groups = {
  control: ["control", ["state", "lastBlock", "addresses"]],
  setup: ["setup", ["Enable", "DataPath", "SetPrivateKey"]],
};

export class DesktopSettings {
  readonly #platform: Platform;
  readonly #requests = new IpcRequests("proxy-message");
  clbks: { tick: Record<string, OnTick | null | undefined> } = { tick: {} };
  tickstate: object = {};
  tickstatehash = "";
  inited = false;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  init = (): void => {
    this.destroy();
    this.clbks.tick = {};
    this.tickstate = {};
    this.tickstatehash = "";
    this.#requests.listen();
    desktopIpc?.on("proxy-message-tick", this.tick);
    this.inited = true;
  };

  destroy = (): void => {
    if (!desktopIpc) return;
    this.#requests.stop();
    desktopIpc.off("proxy-message-tick", this.tick);
    this.inited = false;
  };

  /** Rejects outside of the desktop shell, and if the shell doesn't answer. */
  request = (action: string, data?: unknown, done?: ErrorFirst<any>): void =>
    callBackErrorFirst(this.#requests.send({ action, data }), done);

  tick = (_event: unknown, message: { data?: object }): void => {
    const hash = bytesToHex(bitcoin.crypto.hash256(JSON.stringify(message)));
    const isChanged = hash !== this.tickstatehash;
    this.tickstatehash = hash;
    this.tickstate = message.data ?? {};
    for (const listener of Object.values(this.clbks.tick)) listener?.(this.tickstate, isChanged);
  };

  #form(meta: Record<string, Field>, groups: Groups) {
    const e = (key: string) => this.#platform.app.localization.e(key);
    const create = (key: string) => {
      const { label, text, ...field } = meta[key];
      return new Parameter({ id: key, ...field, name: e(label), ...(text && { text: e(text) }) });
    };
    const createall = () => Object.fromEntries(Object.keys(meta).map((key) => [key, create(key)]));
    /** Fills in the values of a record, including false, 0 and empty texts. */
    const compose = (record: object = {}) => {
      const all = createall();
      for (const parameter of Object.values(all)) {
        const value: unknown = deep(record, parameter.dbId!);
        if (value !== undefined && value !== null) parameter.value = value;
      }
      const composed = Object.entries(groups).map(([name, [label, fields]]) => [
        name,
        { name: e(label), options: fields.map((field) => all[field]) },
      ]);
      return { c: Object.fromEntries(composed), o: all };
    };
    return { settings: { meta, create, createall, compose } };
  }

  readonly proxy = this.#form(PROXY_FIELDS, PROXY_GROUPS);
  readonly node = this.#form(NODE_FIELDS, NODE_GROUPS);
}

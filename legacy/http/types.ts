export type Code = string | number;
export type Data = Record<string, any>; // the host's own fields, and whatever its services answer

export interface AjaxUser {
  /** Adds what every request says of the user. */
  extendAjaxData?(data: Data, url: string): void;
  signature?: unknown;
  /** Takes what it needs from an answer. */
  extendFromAjaxData?(answer: Data): void;
  imgur?: { token?: string; clientId?: string };
}

export interface AjaxPlatform {
  /** The node that serves this client. */
  nodeid?: object;
  /** Chooses another node. */
  autochange?(): void;
  apiproxy?: { host: string; port: number | string; secure?: boolean };
  dontuseapiproxy?: boolean;
  sdk?: { system?: { nodeex?(data: Data): void; nodeexdirect?(): string | undefined } };
}

export interface AjaxSettings {
  user?: AjaxUser;
  platform?: AjaxPlatform;
  /** For requests that name no address. */
  server?: string;
  /** Names a failure for the user. */
  errorHandler?(status: Code | undefined, request: AjaxRequest): Code | undefined;
  /** Takes over an answer when it gives true. */
  successHandler?(request: AjaxRequest): unknown;
  /** Told when the user's token is refused. */
  unathorizated?(): void;
  apimproxy?: string;
  firebase?: string;
  rtchttp?: string;
  imageServer?: string;
  imageServerup1?: string;
  /** What a video server wants to see before it takes a picture. */
  peertubeCreds?: Record<string, string>;
}

export interface AjaxRequest {
  url?: string;
  type?: string;
  dataType?: "json" | "html";
  /** The fields of the form, or a text that is sent as it is. */
  data?: Data | string;
  /** The operation: a part of the address. */
  action?: string;
  success?(answer: any): void;
  fail?(answer: Data | null, code?: Code): void;
  before?(): void;
  /** Shows the page's preloader meanwhile. */
  preloader?: boolean;
  /** Least time in ms from the start to the success. */
  timeout?: number;
  /** Keeps the answer, and serves it from then on. */
  dataCashe?: boolean;
  signature?: boolean;
  /** Says nothing of the user. */
  anon?: boolean;
  /** The user object does not read the answer. */
  noExtend?: boolean;
  /** False leaves failures as the service names them. */
  errors?: boolean;
  /** Whether the hooks of the settings take part. */
  errorHandler?: boolean;
  headers?: Record<string, string>;
  beforeSend?(request: { setRequestHeader(name: string, value: string): void }): void;
  /** Uploads of pictures, each to a service of its own. */
  imgur?: boolean;
  up1?: boolean;
  peertubeImage?: boolean;
  /** To the main API proxy. */
  main?: boolean;
  method?: string;
  parameters?: unknown;
  nodeFix?: object;
  /** The way that the request took. */
  api?: true;
  apim?: true;
  fb?: true;
  rtchttp?: true;
  rpc?: true;
  nodedirect?: true;
}

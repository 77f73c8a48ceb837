export type Code = string | number;
/** The fields of a request or an answer. The older client and each service use their own. */
export type Data = Record<string, any>;

export interface AjaxUser {
  /** Adds the user's data to a request. */
  extendAjaxData?(data: Data, url: string): void;
  signature?: unknown;
  /** Reads the user's data from an answer. */
  extendFromAjaxData?(answer: Data): void;
  imgur?: { token?: string; clientId?: string };
}

export interface AjaxPlatform {
  /** The node that is used at the moment. */
  nodeid?: object;
  /** Switches to another node. */
  autochange?(): void;
  apiproxy?: { host: string; port: number | string; secure?: boolean };
  dontuseapiproxy?: boolean;
  sdk?: { system?: { nodeex?(data: Data): void; nodeexdirect?(): string | undefined } };
}

export interface AjaxSettings {
  user?: AjaxUser;
  platform?: AjaxPlatform;
  /** The default URL. */
  server?: string;
  /** Assigns an error code. */
  errorHandler?(status: Code | undefined, request: AjaxRequest): Code | undefined;
  /** If it returns true, `success` is not called. */
  successHandler?(request: AjaxRequest): unknown;
  /** Called when a service rejects the user's token. */
  unathorizated?(): void;
  apimproxy?: string;
  firebase?: string;
  rtchttp?: string;
  imageServer?: string;
  imageServerup1?: string;
  /** The login for the video server. */
  peertubeCreds?: Record<string, string>;
}

export interface AjaxRequest {
  url?: string;
  type?: string;
  dataType?: "json" | "html";
  /** The fields of a form, or a text that is sent unchanged. */
  data?: Data | string;
  /** The name of the operation, which becomes part of the URL. */
  action?: string;
  success?(answer: any): void;
  fail?(answer: Data | null, code?: Code): void;
  before?(): void;
  /** Shows the page's loading indicator until the request ends. */
  preloader?: boolean;
  /** The minimum time until `success` is called, in ms. */
  timeout?: number;
  /** Caches the answer. */
  dataCashe?: boolean;
  signature?: boolean;
  /** Sends no data about the user. */
  anon?: boolean;
  /** Doesn't pass the answer to the user object. */
  noExtend?: boolean;
  /** False keeps the error codes of the service. */
  errors?: boolean;
  /** Whether the handlers in the settings are called. */
  errorHandler?: boolean;
  headers?: Record<string, string>;
  beforeSend?(request: { setRequestHeader(name: string, value: string): void }): void;
  /** Picture uploads, each to a different service. */
  imgur?: boolean;
  up1?: boolean;
  peertubeImage?: boolean;
  /** Uses the main API proxy. */
  main?: boolean;
  method?: string;
  parameters?: unknown;
  /** If it is set, no other node is tried after an error. */
  nodeFix?: object;
  /** Set to the service that the request uses. */
  api?: true;
  apim?: true;
  fb?: true;
  rtchttp?: true;
  rpc?: true;
  nodedirect?: true;
}

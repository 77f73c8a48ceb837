/** Prepares picture uploads. Three services are supported, each with its own format. */
import { settings as site } from "#shared/config/settings";
import { convertStringToArrayBuffer } from "../lib/base64";
import type { AjaxRequest, AjaxSettings, Data } from "./types";

export interface Upload {
  url: string;
  data: Data | string | FormData;
  headers?: Record<string, string>;
}

async function videoServerToken(server: string, credentials?: Record<string, string>): Promise<string> {
  const body = new URLSearchParams({ grant_type: "password", ...credentials });
  const { access_token } = await (await fetch(`${server}users/token`, { method: "POST", body })).json();
  if (!access_token) throw new Error("the video server gives no token");
  return access_token;
}

/** Decodes a data URL. */
function toBlob(dataUrl: string): Blob {
  const [, type, base64] = /^data:([^;,]*)[^,]*,(.*)$/s.exec(dataUrl)!;
  return new Blob([convertStringToArrayBuffer(base64)], { type });
}

/** Returns undefined if the request has no picture. Rejects if the video server refuses the login. */
export async function createUpload(request: AjaxRequest, settings: AjaxSettings): Promise<Upload | undefined> {
  if (!request.imgur && !request.up1 && !request.peertubeImage) return undefined;
  const { user, imageServer, imageServerup1 = "", peertubeCreds } = settings;
  const { Action = "", ...data } = request.data as Data;
  if (request.imgur) {
    const { token, clientId } = user?.imgur ?? {};
    const Authorization = token ? `Bearer ${token}` : `Client-ID ${clientId}`;
    return { url: `${imageServer}${Action}`, data, headers: user && { Authorization, Accept: "application/json" } };
  }
  if (request.up1) return { url: imageServerup1, data: user ? { ...data, api_key: site.imageHostKey } : data };

  const server = request.url ?? "";
  const Authorization = `Bearer ${await videoServerToken(server, peertubeCreds)}`;
  const form = new FormData();
  form.append("imagefile", toBlob(data.base64));
  return {
    url: `${server}images/${Action}${data.type ? `?type=${data.type}` : ""}`,
    data: form,
    headers: { Authorization },
  };
}

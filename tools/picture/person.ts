/** A user of the local network who has no page, and sends requests directly to the home server. */
import { matrixCredentials } from "#entities/auth/chatStart/credentials";
import { hexEncodeName } from "#entities/platform/hexName";
import { newPhrase } from "../../devnet/accounts.ts";
import type { Devnet } from "../../devnet/main.ts";

export type Person = Awaited<ReturnType<typeof newPerson>>;

export async function newPerson({ controls, settings }: Devnet, name: string, picture: Buffer) {
  const { platform } = controls;
  const phrase = newPhrase();
  const image = platform.hostPicture(picture.toString("base64"));
  const account = platform.createAccount({ secret: phrase, name, image, coins: 40 });
  let authorization = "";

  async function ask(method: string, path: string, body?: object) {
    const isFile = Buffer.isBuffer(body);
    const headers = { authorization, "content-type": isFile ? "image/png" : "application/json" };
    const request = { method, headers, body: isFile ? new Uint8Array(body) : body && JSON.stringify(body) };
    const response = await fetch(`${settings.matrixHost}/_matrix/${path}`, request);
    if (!response.ok) throw new Error(`${method} ${path}: ${await response.text()}`);
    return response.json();
  }
  const { username, password } = matrixCredentials(account);
  const newcomer = { username, password, auth: { type: "m.login.dummy" } };
  authorization = `Bearer ${(await ask("POST", "client/v3/register", newcomer)).access_token}`;

  let count = 0;
  return {
    name,
    phrase,
    address: account.address,
    id: `@${hexEncodeName(account.address)}:${settings.matrixServerName}`,
    ask,
    /** Returns the event's id. */
    async send(room: string, content: object, type = "m.room.message"): Promise<string> {
      const path = `client/v3/rooms/${encodeURIComponent(room)}/send/${type}/${++count}`;
      return (await ask("PUT", path, content)).event_id;
    },
    upload: async (file: Buffer): Promise<string> => (await ask("POST", "media/v3/upload", file)).content_uri,
    read: (room: string, event: string) =>
      ask("POST", `client/v3/rooms/${encodeURIComponent(room)}/receipt/m.read/${encodeURIComponent(event)}`, {}),
    /** Accepts all invitations, and returns their rooms. */
    async joinAll(): Promise<string[]> {
      const { rooms } = await ask("GET", "client/v3/sync");
      const invited = Object.keys(rooms?.invite ?? {});
      for (const room of invited) await ask("POST", `client/v3/join/${encodeURIComponent(room)}`, {});
      return invited;
    },
  };
}

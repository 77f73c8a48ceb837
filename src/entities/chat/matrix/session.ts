import { createClient, type ICreateClientOpts, MatrixError, type MatrixClient } from "matrix-js-sdk";
import { deviceIdKey, matrixIdLocalPart } from "#shared/lib/chatIdentifiers";
import { openVault, vault } from "#shared/lib/vault";
import type { MatrixCredentials } from "#entities/chat/types";

export interface Session {
  userId: string;
  accessToken: string;
  deviceId?: string;
}

export class DeactivatedError extends Error {
  override message = "M_USER_DEACTIVATED";
}

const ACCESS_TOKEN = "accessToken";

/** Profiles come from the chain: the client never asks the server for them. */
export function createMtrxClient(options: ICreateClientOpts): MatrixClient {
  const client = createClient(options);
  client.getProfileInfo = async () => ({ avatar_url: "", displayname: "" });
  return client;
}

/**
 * Signs in, with registration on first use. A sign-in makes the token of every other tab of the account invalid, since all
 * share one device id. A tab to which that happened names its `refusedToken`, and then takes over the other tab's new one.
 */
export async function signIn(
  baseUrl: string,
  credentials: MatrixCredentials,
  refusedToken?: string | null,
): Promise<Session> {
  await openVault();
  const enter = async () => {
    const shared = refusedToken && (await takeOverToken(baseUrl, credentials, refusedToken));
    if (shared) return shared;
    const session = await logInOrRegister(baseUrl, credentials);
    if (session.deviceId && credentials.address)
      localStorage.setItem(deviceIdKey(credentials.address), session.deviceId);
    await vault.set(ACCESS_TOKEN, session.accessToken);
    return session;
  };
  // One tab after the other, so that the second finds what the first stored.
  return navigator.locks ? await navigator.locks.request(`sign-in:${credentials.username}`, enter) : await enter();
}

async function takeOverToken(
  baseUrl: string,
  credentials: MatrixCredentials,
  refusedToken: string,
): Promise<Session | undefined> {
  const accessToken = vault.get(ACCESS_TOKEN);
  if (!accessToken || accessToken === refusedToken) return undefined;
  try {
    const owner = await createMtrxClient({ baseUrl, accessToken }).whoami();
    if (matrixIdLocalPart(owner.user_id) !== credentials.username) return undefined;
    return { userId: owner.user_id, accessToken, deviceId: owner.device_id };
  } catch {
    return undefined; // refused too
  }
}

async function logInOrRegister(baseUrl: string, { username, password, address }: MatrixCredentials): Promise<Session> {
  const client = createMtrxClient({ baseUrl });
  let answer;
  try {
    answer = await client.loginRequest({
      type: "m.login.password",
      identifier: { type: "m.id.user", user: username },
      password,
      initial_device_display_name: "Kavro Chat",
      device_id: (address && localStorage.getItem(deviceIdKey(address))) || undefined,
    });
  } catch (error) {
    const text = error instanceof Error ? error.message : String(error);
    const code = error instanceof MatrixError ? error.errcode : undefined;
    if (text.includes("M_USER_DEACTIVATED") || code === "M_USER_DEACTIVATED") throw new DeactivatedError();
    // Too many sign-ins lately: that says nothing about the account.
    if (code === "M_LIMIT_EXCEEDED") throw error;
    if (!(await client.isUsernameAvailable(username)))
      throw new Error(`Signup error, username is not available: ${text}`);
    answer = await client.registerRequest({ username, password, auth: { type: "m.login.dummy" } });
  }
  if (!answer.access_token) throw new Error("The home server gave no access token");
  return { userId: answer.user_id, accessToken: answer.access_token, deviceId: answer.device_id };
}

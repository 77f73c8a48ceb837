import { HTTPError, type ICreateClientOpts, MatrixError } from "matrix-js-sdk";
import { serverUrl } from "#shared/config/settings";
import {
  accessTokenName,
  deviceIdKey,
  learnServerName,
  MATRIX_HOSTS,
  matrixId,
  matrixIdLocalPart,
} from "#entities/chat/identifiers";
import { hexEncodeName } from "#entities/platform/hexName";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";
import { sleep } from "#shared/lib/async/timeout";
import { openVault, vault, vaultIsPersistent } from "#shared/lib/storage/vault";
import type { MatrixCredentials } from "#entities/chat/types";
import { loadLibrary } from "./loadLibrary";
import { retryDelayOf } from "./rateLimit";

export interface Session {
  userId: string;
  accessToken: string;
  deviceId?: string;
}

export class DeactivatedError extends Error {
  override message = "M_USER_DEACTIVATED";
}

/** The server has answered, and lets nobody new in: for a while, or at all. */
export class SignInRefusedError extends Error {
  constructor(
    { message }: Error,
    /** When asking again can help (milliseconds since 1970). */
    readonly until?: number,
  ) {
    super(message);
  }
}

export interface SignInOptions {
  /** Ends requests that may never get an answer. */
  signal: AbortSignal;
  /** Throws when nobody waits for the session any more. */
  throwIfSuperseded(): void;
  refusedToken?: string | null;
}

const VAULT_DELAY_MS = 500;
const REQUEST_TIMEOUT_MS = 20_000;
/** Whoever has to wait longer is told so. */
const UNTOLD_WAIT_MS = 15_000;

/** Where the browser keeps no token, each tab is a device of its own: else each log-in would end the other tabs' sessions. */
const deviceStorage = () => (vaultIsPersistent.value ? localStorage : sessionStorage);

/** Without it the next sign-in begins as another device. */
function keepDeviceId(address: string, deviceId: string): void {
  if (vaultIsPersistent.value) storeIfSpace(deviceIdKey(address), deviceId);
  else sessionStorage.setItem(deviceIdKey(address), deviceId);
}

/** For single requests: it does not sync. */
async function createRequester(options: ICreateClientOpts) {
  const { createMtrxClient } = await loadLibrary();
  return createMtrxClient({ localTimeoutMs: REQUEST_TIMEOUT_MS, ...options });
}

/** By what is stored here; whether the server still takes it, only `signIn` knows. */
export async function storedSession({ username, address }: MatrixCredentials): Promise<Session | undefined> {
  await openVault();
  const accessToken = vault.get(accessTokenName(address));
  const deviceId = deviceStorage().getItem(deviceIdKey(address));
  return accessToken && deviceId ? { userId: matrixId(username), accessToken, deviceId } : undefined;
}

/**
 * Signs in: with the stored token while it is valid, since servers limit log-ins, else by password, with registration on
 * first use. All tabs of an account share one device id, so a log-in makes the tokens of the others invalid. A tab to which
 * that happened names its `refusedToken`, and takes over the new one.
 */
export async function signIn(
  baseUrl: string,
  credentials: MatrixCredentials,
  options: SignInOptions,
): Promise<Session> {
  await openVault();
  const way: ICreateClientOpts = {
    baseUrl,
    fetchFn: (input, init) => fetch(input, { ...init, signal: AbortSignal.any([init!.signal!, options.signal]) }),
  };
  const enter = async () => {
    const stored = await reuseToken(way, credentials, options.refusedToken);
    if (stored) return stored;
    const session = await logInOrRegister(way, credentials, options);
    if (session.deviceId && credentials.address) keepDeviceId(credentials.address, session.deviceId);
    await vault.set(accessTokenName(credentials.address), session.accessToken);
    return session;
  };
  return await runExclusive(credentials.username, enter);
}

/**
 * Ends the account's token, and with it everything that the server still sends to this device. A log-in that is under way
 * ends first, or its token would stay behind. Other tabs use the same token, and may have something left to tell.
 */
export async function signOut(address: string, whenOthersLeft = async () => {}): Promise<void> {
  await runExclusive(hexEncodeName(address).toLowerCase(), async () => {
    const name = accessTokenName(address);
    const accessToken = vault.get(name);
    await vault.remove(name);
    for (const storage of [localStorage, sessionStorage]) storage.removeItem(deviceIdKey(address));
    if (!accessToken) return;
    await whenOthersLeft();
    const askOn = async (host: string) => (await createRequester({ baseUrl: serverUrl(host), accessToken })).logout();
    await Promise.any(MATRIX_HOSTS.map(askOn)); // whichever can be reached
  });
}

const latestTurns = new Map<string, Promise<unknown>>();

/** One after the other for each account, in this tab and among all, so that the second finds what the first stored. */
async function runExclusive<T>(username: string, work: () => Promise<T>): Promise<T> {
  const locks = globalThis.navigator?.locks;
  if (locks) return (await locks.request(`sign-in:${username}`, work)) as T;
  const turn = Promise.resolve(latestTurns.get(username)).then(work);
  latestTurns.set(
    username,
    turn.catch(() => {}),
  );
  return await turn;
}

async function reuseToken(
  way: ICreateClientOpts,
  credentials: MatrixCredentials,
  refusedToken?: string | null,
): Promise<Session | undefined> {
  const name = accessTokenName(credentials.address);
  // What another tab stored takes a moment to get here.
  if (refusedToken && vault.get(name) === refusedToken) await sleep(VAULT_DELAY_MS);
  const accessToken = vault.get(name);
  if (!accessToken || accessToken === refusedToken) return undefined;
  try {
    const owner = await (await createRequester({ ...way, accessToken })).whoami();
    if (matrixIdLocalPart(owner.user_id) !== credentials.username) return undefined;
    learnServerName(owner.user_id);
    return { userId: owner.user_id, accessToken, deviceId: owner.device_id };
  } catch (error) {
    if (!(error instanceof MatrixError)) throw error;
    if (error.isRateLimitError()) return await storedSession(credentials); // the sync will show whether it holds
    if ([401, 403].includes(Number(error.httpStatus))) return undefined;
    throw error;
  }
}

const isTooMany = (error: unknown): error is MatrixError => error instanceof MatrixError && error.isRateLimitError();

/** Where too many ask at once, asks again as soon as the server allows it, though not all at the same moment. */
async function whenAllowed<T>(request: () => Promise<T>, { signal, throwIfSuperseded }: SignInOptions): Promise<T> {
  for (;;) {
    try {
      return await request();
    } catch (error) {
      if (!isTooMany(error)) throw error;
      const pause = retryDelayOf(error)!;
      if (pause > UNTOLD_WAIT_MS) throw new SignInRefusedError(error, Date.now() + pause);
      await sleep(pause * (1 + Math.random()), signal);
      throwIfSuperseded();
    }
  }
}

async function logInOrRegister(
  way: ICreateClientOpts,
  { username, password, address }: MatrixCredentials,
  options: SignInOptions,
): Promise<Session> {
  const client = await createRequester(way);
  const logIn = () =>
    client.loginRequest({
      type: "m.login.password",
      identifier: { type: "m.id.user", user: username },
      password,
      initial_device_display_name: "Kavro Chat",
      device_id: (address && deviceStorage().getItem(deviceIdKey(address))) || undefined,
    });
  const register = () => client.registerRequest({ username, password, auth: { type: "m.login.dummy" } });
  const enter = async () => {
    let refusal: Error | undefined;
    // Servers count log-ins for each address, refused ones too: a few newcomers would shut out all others there. So they don't try.
    try {
      if (await whenAllowed(() => client.isUsernameAvailable(username), options))
        return await whenAllowed(register, options);
    } catch (error) {
      if (!(error instanceof HTTPError || error instanceof SignInRefusedError)) throw error; // there was no answer
      refusal = takesNoAccounts(error) ? new SignInRefusedError(error) : error;
    }
    try {
      return await whenAllowed(logIn, options);
    } catch (error) {
      const text = error instanceof Error ? error.message : String(error);
      const code = error instanceof MatrixError ? error.errcode : undefined;
      if (text.includes("M_USER_DEACTIVATED") || code === "M_USER_DEACTIVATED") throw new DeactivatedError();
      if (!code) throw error; // it says nothing about the account
      throw refusal ?? new Error(`Signup error, username is not available: ${text}`);
    }
  };
  const answer = await enter();
  if (!answer.access_token) throw new Error("The home server gave no access token");
  learnServerName(answer.user_id);
  return { userId: answer.user_id, accessToken: answer.access_token, deviceId: answer.device_id };
}

/** Registration is closed, or asks for more than a name and a password. */
const takesNoAccounts = (error: unknown): error is MatrixError =>
  error instanceof MatrixError && (error.errcode === "M_FORBIDDEN" || error.httpStatus === 401);

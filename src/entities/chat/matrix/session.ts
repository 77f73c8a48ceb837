import { HTTPError, type ICreateClientOpts, type MatrixClient, MatrixError } from "matrix-js-sdk";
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
import { KeyedMutex } from "#shared/lib/async/keyedMutex";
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

/** The server accepts no new accounts, or limits their rate. */
export class SignInRefusedError extends Error {
  constructor(
    { message }: Error,
    /** When a retry can succeed, in milliseconds since 1970; undefined if never. */
    readonly until?: number,
  ) {
    super(message);
  }
}

export interface SignInOptions {
  signal: AbortSignal;
  /** Throws when the session is no longer needed. */
  throwIfSuperseded(): void;
  /** A stored token that the server no longer accepts. */
  refusedToken?: string | null;
}

/** What another tab stores in the vault arrives here after this time. */
const VAULT_DELAY_MS = 500;
const REQUEST_TIMEOUT_MS = 20_000;
/** When the server demands a longer delay, signing in fails and the user sees how long it takes. */
const MAX_RETRY_DELAY_MS = 15_000;

/**
 * Without a persistent vault, each tab signs in by itself. It is a device of its own then, since a log-in ends the
 * other sessions of the same device.
 */
const deviceStorage = () => (vaultIsPersistent.value ? localStorage : sessionStorage);

function storeDeviceId(address: string, deviceId: string): void {
  if (vaultIsPersistent.value) storeIfSpace(deviceIdKey(address), deviceId);
  else sessionStorage.setItem(deviceIdKey(address), deviceId);
}

/** A client for single requests, which does not sync. */
async function createRequestClient(options: ICreateClientOpts) {
  const { createMtrxClient } = await loadLibrary();
  return createMtrxClient({ localTimeoutMs: REQUEST_TIMEOUT_MS, ...options });
}

/** The session of the last start. The server may have ended it since: `signIn` checks that. */
export async function storedSession({ username, address }: MatrixCredentials): Promise<Session | undefined> {
  await openVault();
  const accessToken = vault.get(accessTokenName(address));
  const deviceId = deviceStorage().getItem(deviceIdKey(address));
  return accessToken && deviceId ? { userId: matrixId(username), accessToken, deviceId } : undefined;
}

/**
 * Signs in: with the stored token while it is valid, since servers limit log-ins, else by password, with registration
 * on first use. All tabs of an account share one device id, so a log-in invalidates the tokens of the other tabs. Such
 * a tab passes its `refusedToken`, and takes over the new one from the vault.
 */
export async function signIn(
  baseUrl: string,
  credentials: MatrixCredentials,
  options: SignInOptions,
): Promise<Session> {
  await openVault();
  const connection: ICreateClientOpts = {
    baseUrl,
    fetchFn: (input, init) => fetch(input, { ...init, signal: AbortSignal.any([init!.signal!, options.signal]) }),
  };
  return await runExclusive(credentials.username, async () => {
    const stored = await reuseToken(connection, credentials, options.refusedToken);
    if (stored) return stored;
    const session = await logInOrRegister(connection, credentials, options);
    if (session.deviceId && credentials.address) storeDeviceId(credentials.address, session.deviceId);
    await vault.set(accessTokenName(credentials.address), session.accessToken);
    return session;
  });
}

/**
 * Invalidates the account's token, which also ends push notifications to this device. Waits for a log-in that is under
 * way, whose token would remain valid otherwise, and with `whenTabsFinished` for other tabs, which send their last
 * requests with the same token.
 */
export async function signOut(address: string, whenTabsFinished = async () => {}): Promise<void> {
  await runExclusive(hexEncodeName(address).toLowerCase(), async () => {
    const name = accessTokenName(address);
    const accessToken = vault.get(name);
    await vault.remove(name);
    for (const storage of [localStorage, sessionStorage]) storage.removeItem(deviceIdKey(address));
    if (!accessToken) return;
    await whenTabsFinished();
    const logOutOn = async (host: string) =>
      (await createRequestClient({ baseUrl: serverUrl(host), accessToken })).logout();
    await Promise.any(MATRIX_HOSTS.map(logOutOn)); // one that can be reached is enough
  });
}

/** Replaces the browser's locks where it has none. */
const mutex = new KeyedMutex();

/**
 * One task at a time for each account, in all tabs, so that the second one finds the token that the first one has
 * stored.
 */
async function runExclusive<T>(username: string, task: () => Promise<T>): Promise<T> {
  const locks = globalThis.navigator?.locks;
  return locks ? ((await locks.request(`sign-in:${username}`, task)) as T) : await mutex.run(username, task);
}

async function reuseToken(
  connection: ICreateClientOpts,
  credentials: MatrixCredentials,
  refusedToken?: string | null,
): Promise<Session | undefined> {
  const name = accessTokenName(credentials.address);
  if (refusedToken && vault.get(name) === refusedToken) await sleep(VAULT_DELAY_MS);
  const accessToken = vault.get(name);
  if (!accessToken || accessToken === refusedToken) return undefined;
  try {
    const owner = await (await createRequestClient({ ...connection, accessToken })).whoami();
    if (matrixIdLocalPart(owner.user_id) !== credentials.username) return undefined;
    learnServerName(owner.user_id);
    return { userId: owner.user_id, accessToken, deviceId: owner.device_id };
  } catch (error) {
    if (!(error instanceof MatrixError)) throw error;
    if (error.isRateLimitError()) return await storedSession(credentials); // the sync will show whether it is valid
    if ([401, 403].includes(Number(error.httpStatus))) return undefined;
    throw error;
  }
}

/**
 * Retries after the delay that the rate limit demands. A random part spreads the clients that it has refused at the
 * same time.
 */
async function retryRateLimited<T>(
  request: () => Promise<T>,
  { signal, throwIfSuperseded }: SignInOptions,
): Promise<T> {
  for (;;) {
    try {
      return await request();
    } catch (error) {
      if (!(error instanceof MatrixError && error.isRateLimitError())) throw error;
      const delay = retryDelayOf(error)!;
      if (delay > MAX_RETRY_DELAY_MS) throw new SignInRefusedError(error, Date.now() + delay);
      await sleep(delay * (1 + Math.random()), signal);
      throwIfSuperseded();
    }
  }
}

async function logInOrRegister(
  connection: ICreateClientOpts,
  credentials: MatrixCredentials,
  options: SignInOptions,
): Promise<Session> {
  const client = await createRequestClient(connection);
  const response = await authenticate(client, credentials, options);
  if (!response.access_token) throw new Error("The home server gave no access token");
  learnServerName(response.user_id);
  return { userId: response.user_id, accessToken: response.access_token, deviceId: response.device_id };
}

/**
 * Registers the user if the name is free, else logs in. A new user doesn't try to log in first: servers limit log-ins by IP
 * address, and count failed ones, too. A few new users would lock out everybody on the same network.
 */
async function authenticate(
  client: MatrixClient,
  { username, password, address }: MatrixCredentials,
  options: SignInOptions,
) {
  const register = () => client.registerRequest({ username, password, auth: { type: "m.login.dummy" } });
  const logIn = () =>
    client.loginRequest({
      type: "m.login.password",
      identifier: { type: "m.id.user", user: username },
      password,
      initial_device_display_name: "Kavro Chat",
      device_id: (address && deviceStorage().getItem(deviceIdKey(address))) || undefined,
    });
  /** Why the server has not registered the user. Reported if the log-in fails as well. */
  let refusal: Error | undefined;
  try {
    if (await retryRateLimited(() => client.isUsernameAvailable(username), options))
      return await retryRateLimited(register, options);
  } catch (error) {
    if (!(error instanceof HTTPError || error instanceof SignInRefusedError)) throw error; // no response
    refusal = isRegistrationClosed(error) ? new SignInRefusedError(error) : error;
  }
  try {
    return await retryRateLimited(logIn, options);
  } catch (error) {
    const text = error instanceof Error ? error.message : String(error);
    const code = error instanceof MatrixError ? error.errcode : undefined;
    if (text.includes("M_USER_DEACTIVATED") || code === "M_USER_DEACTIVATED") throw new DeactivatedError();
    if (!code) throw error; // not about the account
    throw refusal ?? new Error(`Signup error, username is not available: ${text}`);
  }
}

/** Whether the server accepts no new accounts, or requires more than a name and a password for them. */
const isRegistrationClosed = (error: unknown): error is MatrixError =>
  error instanceof MatrixError && (error.errcode === "M_FORBIDDEN" || error.httpStatus === 401);

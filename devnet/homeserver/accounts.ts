/** Accounts: registration, sign-in, profiles, account data, push rules and user search. */
import { randomBytes, scryptSync } from "node:crypto";
import { badRequest, forbidden, MatrixError, notFound } from "./errors.ts";
import { defaultPushRules, deletePushRule, findPushRule, putPushRule, shownPushRules } from "./pushRules.ts";
import { dropPushers } from "./pushers.ts";
import type { Content } from "./room.ts";
import { openRoute, requiredText, route, type Call } from "./routing.ts";
import { send } from "./send.ts";
import type { AccountData, Session, User, Store } from "./store.ts";

const hash = (password: string, salt: string) => scryptSync(password, salt, 32, { N: 1024 }).toString("hex");

const randomName = (length: number) => randomBytes(length).toString("hex").slice(0, length).toUpperCase();

function availableId(store: Store, username: string) {
  if (!/^[a-z0-9=\-./+][a-z0-9=_\-./+]*$/.test(username))
    throw badRequest("M_INVALID_USERNAME", "User ID can only contain characters a-z, 0-9, or '=_-./+'");
  if (/^\d+$/.test(username)) throw badRequest("M_INVALID_USERNAME", "Numeric user IDs are reserved for guest users.");
  const id = `@${username}:${store.name}`;
  if (id.length > 255) throw badRequest("M_INVALID_USERNAME", "User ID may not be longer than 255 characters");
  if (store.users.has(id)) throw badRequest("M_USER_IN_USE", "User ID already taken.");
  return id;
}

function register({ store, body }: Call) {
  const id = availableId(store, requiredText(body, "username"));
  const auth = body.auth as Content | undefined;
  if (auth?.type !== "m.login.dummy") {
    const flows = [{ stages: ["m.login.dummy"] }];
    throw new MatrixError(401, "M_FORBIDDEN", "Sign-in stage missing", { session: randomName(24), flows, params: {} });
  }
  const salt = randomName(16);
  store.users.set(id, {
    id,
    salt,
    passwordHash: hash(requiredText(body, "password"), salt),
    deactivated: false,
    displayname: id.slice(1).split(":")[0],
    filters: [],
    accountData: new Map(),
    roomData: new Map(),
    pushRules: defaultPushRules(id),
    pushRulesPosition: ++store.position,
    pushers: [],
    unread: new Map(),
    forgotten: new Set(),
  });
  return newSession(store, id, body);
}

const loginTimes = new WeakMap<User, number[]>();

function login({ store, body }: Call) {
  const identifier = (body.identifier as Content | undefined)?.user ?? body.user;
  if (body.type !== "m.login.password") throw badRequest("M_UNKNOWN", "Unknown login type");
  if (typeof identifier !== "string") throw badRequest("M_INVALID_PARAM", "Missing user");
  const user = store.users.get(identifier.startsWith("@") ? identifier : `@${identifier}:${store.name}`);
  if (user) limitLogins(user, store.settings.loginsPerMinute);
  if (!user || hash(requiredText(body, "password"), user.salt) !== user.passwordHash)
    throw forbidden("Invalid username or password");
  if (user.deactivated) throw new MatrixError(403, "M_USER_DEACTIVATED", "This account has been deactivated");
  return newSession(store, user.id, body);
}

function limitLogins(user: User, perMinute: number) {
  const now = Date.now();
  const recent = (loginTimes.get(user) ?? []).filter((time) => time > now - 60_000);
  if (perMinute && recent.length >= perMinute) {
    const retry_after_ms = recent[0] + 60_000 - now;
    throw new MatrixError(429, "M_LIMIT_EXCEEDED", "Too Many Requests", { retry_after_ms });
  }
  loginTimes.set(user, [...recent, now]);
}

/** Signs a device in. An access token with a refresh token expires after five minutes. */
function newSession(store: Store, userId: string, { device_id, refresh_token }: Content) {
  const deviceId = typeof device_id === "string" ? device_id : randomName(10);
  if (store.settings.oneTokenPerDevice) endSessions(store, userId, deviceId);
  const token = `dev_${randomBytes(24).toString("base64url")}`;
  const session: Session = { userId, deviceId };
  if (refresh_token) Object.assign(session, { expires: Date.now() + 300_000, refreshToken: `${token}_refresh` });
  store.sessions.set(token, session);
  return {
    user_id: userId,
    home_server: store.name,
    access_token: token,
    device_id: deviceId,
    ...(refresh_token ? { expires_in_ms: 300_000, refresh_token: session.refreshToken } : {}),
  };
}

function refresh({ store, body }: Call) {
  const token = requiredText(body, "refresh_token");
  const session = [...store.sessions.values()].find(({ refreshToken }) => refreshToken === token);
  if (!session) throw new MatrixError(401, "M_UNKNOWN_TOKEN", "refresh token isn't valid");
  return newSession(store, session.userId, { device_id: session.deviceId, refresh_token: true });
}

export function endSessions(store: Store, userId: string, deviceId?: string) {
  for (const [token, session] of store.sessions)
    if (session.userId === userId && (!deviceId || session.deviceId === deviceId)) store.sessions.delete(token);
  store.wake([userId]);
}

export function deactivate(store: Store, userId: string) {
  const user = store.users.get(userId);
  if (!user) throw new Error(`No such user: ${userId}`);
  user.deactivated = true;
  endSessions(store, userId);
}

export function sessionOf(store: Store, token: string | undefined): Session {
  if (!token) throw new MatrixError(401, "M_MISSING_TOKEN", "Missing access token");
  const session = store.sessions.get(token);
  if (!session || (session.expires ?? Infinity) < Date.now())
    throw new MatrixError(401, "M_UNKNOWN_TOKEN", "Invalid access token passed.", { soft_logout: false });
  return session;
}

const me = ({ store, session }: Call) => store.users.get(session.userId)!;

/** The signed-in user. Throws if the path names another one. */
function self(call: Call) {
  if (call.params[0] !== call.session.userId) throw forbidden("Cannot do this for another user");
  return me(call);
}

function setProfile(field: "displayname" | "avatar_url") {
  return (call: Call) => {
    const { store, session, body } = call;
    const user = self(call);
    if (field === "displayname") user.displayname = requiredText(body, field);
    else user.avatarUrl = requiredText(body, field) || undefined;
    for (const room of store.roomsOf.get(user.id) ?? [])
      if (room.joined.has(user.id))
        send(
          store,
          room,
          { type: "m.room.member", sender: user.id, state_key: user.id, content: memberContent(user, "join") },
          { session },
        );
    return {};
  };
}

export function memberContent(user: User | undefined, membership: "join" | "invite"): Content {
  return {
    membership,
    ...(user?.displayname && { displayname: user.displayname }),
    ...(user?.avatarUrl && { avatar_url: user.avatarUrl }),
  };
}

function profile({ store, params }: Call) {
  const user = store.users.get(params[0]);
  if (!user) throw notFound("Profile was not found");
  const { displayname, avatarUrl } = user;
  const all = { displayname, ...(avatarUrl && { avatar_url: avatarUrl }) };
  return params[1] ? Object.fromEntries(Object.entries(all).filter(([name]) => name === params[1])) : all;
}

export function setData(store: Store, user: User, data: AccountData, type: string, content: Content) {
  data.set(type, { content, position: ++store.position });
  store.wake([user.id]);
}

const managedElsewhere = ["m.push_rules", "m.fully_read"];

function putData(call: Call) {
  const user = self(call);
  const [, ...path] = call.params;
  const type = path.pop()!;
  if (managedElsewhere.includes(type)) throw new MatrixError(405, "M_BAD_JSON", `Cannot set ${type} through this API.`);
  setData(call.store, user, path.length ? roomData(user, path[0]) : user.accountData, type, call.body);
  return {};
}

function getData(call: Call) {
  const user = self(call);
  const [, ...path] = call.params;
  const type = path.pop()!;
  const found = (path.length ? user.roomData.get(path[0]) : user.accountData)?.get(type);
  if (!found) throw notFound("Account data not found");
  return found.content;
}

export function roomData(user: User, roomId: string): AccountData {
  const data = user.roomData.get(roomId) ?? new Map();
  user.roomData.set(roomId, data);
  return data;
}

function createFilter(call: Call) {
  const { filters } = self(call);
  const definition = JSON.stringify(call.body);
  if (!filters.includes(definition)) filters.push(definition);
  return { filter_id: `${filters.indexOf(definition)}` };
}

function getFilter(call: Call) {
  const definition = self(call).filters[Number(call.params[1])];
  if (!definition) throw notFound("No such filter");
  return JSON.parse(definition);
}

function changePushRules(change: (user: User, params: string[], body: Content) => void) {
  return (call: Call) => {
    const user = me(call);
    change(user, call.params, call.body);
    user.pushRulesPosition = ++call.store.position;
    call.store.wake([user.id]);
    return {};
  };
}

/** Matches the start of the user name, the start of any word of the display name, or the whole id. */
function searchPeople({ store, body, session }: Call) {
  const term = requiredText(body, "search_term").toLowerCase();
  const limit = Number(body.limit ?? 10);
  const found = [...store.users.values()].filter(({ id, displayname, deactivated }) => {
    const words = [id.slice(1).split(":")[0], ...displayname.toLowerCase().split(/\s+/)];
    return (
      term && !deactivated && id !== session.userId && (id === term || words.some((word) => word.startsWith(term)))
    );
  });
  const results = found.slice(0, limit).map(({ id, displayname, avatarUrl }) => ({
    user_id: id,
    display_name: displayname,
    avatar_url: avatarUrl ?? null,
  }));
  return { limited: found.length > limit, results };
}

function turnServer({ store, session }: Call) {
  if (!store.settings.turn) throw forbidden("There is no TURN server");
  const username = `${Math.floor(Date.now() / 1000) + 3600}:${session.userId}`;
  return { username, password: "devnet", ttl: 3600, uris: ["turn:127.0.0.1:3478?transport=udp"] };
}

const versions = ({ store }: Call) => {
  const latest = store.settings.openMedia ? 10 : 12;
  return { versions: ["r0.6.1", ...Array.from({ length: latest }, (_, index) => `v1.${index + 1}`)] };
};

export const accountRoutes = [
  openRoute("GET", "/_matrix/client/versions", versions),
  openRoute("GET", "/login", () => ({ flows: [{ type: "m.login.password" }] })),
  openRoute("POST", "/login", login),
  openRoute("GET", "/register/available", ({ store, query }) => {
    availableId(store, query.get("username") ?? "");
    return { available: true };
  }),
  openRoute("POST", "/register", register),
  openRoute("POST", "/refresh", refresh),
  route("POST", "/logout", ({ store, session }) => {
    endSessions(store, session.userId, session.deviceId);
    dropPushers(store, session.userId, session.deviceId);
    return {};
  }),
  route("POST", "/logout/all", ({ store, session }) => {
    endSessions(store, session.userId);
    dropPushers(store, session.userId);
    return {};
  }),
  route("GET", "/account/whoami", ({ session }) => ({ user_id: session.userId, device_id: session.deviceId })),
  route("GET", "/capabilities", ({ store }) => ({
    capabilities: {
      "m.room_versions": {
        default: store.settings.defaultRoomVersion,
        available: { "10": "stable", "11": "stable", "12": "stable" },
      },
    },
  })),
  route("GET", "/voip/turnServer", turnServer),
  // clients that support calls request a list of conference servers
  route("GET", "/_matrix/client/unstable/org.matrix.msc4143/rtc/transports", () => {
    throw new MatrixError(404, "M_UNRECOGNIZED", "Unrecognized request");
  }),
  openRoute("GET", "/profile/*", profile),
  openRoute("GET", "/profile/*/*", profile),
  route("PUT", "/profile/*/displayname", setProfile("displayname")),
  route("PUT", "/profile/*/avatar_url", setProfile("avatar_url")),
  route("POST", "/user/*/filter", createFilter),
  route("GET", "/user/*/filter/*", getFilter),
  route("PUT", "/user/*/account_data/*", putData),
  route("GET", "/user/*/account_data/*", getData),
  route("PUT", "/user/*/rooms/*/account_data/*", putData),
  route("GET", "/user/*/rooms/*/account_data/*", getData),
  route("GET", "/pushrules/", (call) => shownPushRules(me(call), call.store.settings.dropDontNotify)),
  route("GET", "/pushrules/global/*/*", (call) => findPushRule(me(call), call.params[0], call.params[1])),
  route(
    "PUT",
    "/pushrules/global/*/*",
    changePushRules((user, [kind, id], body) => putPushRule(user, kind, id, body)),
  ),
  route(
    "DELETE",
    "/pushrules/global/*/*",
    changePushRules((user, [kind, id]) => deletePushRule(user, kind, id)),
  ),
  route(
    "PUT",
    "/pushrules/global/*/*/*",
    changePushRules((user, [kind, id, field], body) => {
      if (field !== "enabled" && field !== "actions") throw notFound("Not found");
      Object.assign(findPushRule(user, kind, id), { [field]: body[field] });
    }),
  ),
  route("POST", "/user_directory/search", searchPeople),
];

/**
 * The routes. Each page but a guest's first one is loaded at its first visit. Paths are in the fragment of the URL, so that any
 * static host can serve the application.
 */
import {
  createRouter,
  createWebHashHistory,
  type RouteLocationNormalized,
  type Router,
  type RouteRecordRaw,
} from "vue-router";
import { isValidRoomId } from "#entities/chat/messages/text";
import { loadLegacyScripts } from "#entities/platform/scriptLoading";
import WelcomePage from "#pages/welcome/WelcomePage.vue";
import { AppPages } from "#shared/config/pages";
import { bootStatus } from "#shared/lib/loading/bootStatus";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import { isServerReachable, offerReload } from "#shared/lib/loading/chunkErrors";
import { withTimeout } from "#shared/lib/async/timeout";
import { prefetchForNewcomer, isSignedIn, openChatPage } from "#app/signedIn/index";
import { storedRequests } from "#app/storedRequests";
import { reportWrongLink } from "#app/wrongLink";

declare module "vue-router" {
  interface RouteMeta {
    requiresAuth?: boolean;
    requiresGuest?: boolean;
    /** The page shows before the older client's scripts are loaded. Its code waits for them when it needs keys or nodes. */
    isLight?: boolean;
  }
}

const SCRIPTS_TIMEOUT_MS = 30_000;

const forMembers = { requiresAuth: true, isLight: true };
const forGuests = { requiresGuest: true };

/** Stores the request of the link. The navigation guard then leads signed-in users to their chats. */
function storeInvitation({ query }: RouteLocationNormalized) {
  if (typeof query.ref === "string" && CHAIN_ADDRESS_PATTERN.test(query.ref)) storedRequests.referral.set(query.ref);
  else void reportWrongLink();
  return { name: AppPages.welcome, replace: true };
}

function storeRoomToJoin({ query }: RouteLocationNormalized) {
  if (isValidRoomId(query.room)) storedRequests.joinRoom.set(query.room);
  else void reportWrongLink();
  return { name: AppPages.welcome, replace: true };
}

const routes: RouteRecordRaw[] = [
  { path: "/invite", name: AppPages.invite, component: WelcomePage, beforeEnter: storeInvitation },
  { path: "/join", name: AppPages.joinRoom, component: WelcomePage, beforeEnter: storeRoomToJoin },
  { path: "/login", name: AppPages.login, component: () => import("#pages/login/LoginPage.vue"), meta: forGuests },
  {
    path: "/register",
    name: AppPages.register,
    component: async () => (await import("#pages/register/index")).openRegisterPage(),
    meta: forGuests,
  },
  { path: "/chat", name: AppPages.chat, component: () => openChatPage(), meta: forMembers },
  {
    path: "/settings/appearance",
    name: AppPages.appearance,
    component: () => import("#pages/appearance/AppearancePage.vue"),
    meta: forMembers,
  },
  {
    path: "/profile",
    name: AppPages.profile,
    component: () => import("#pages/profile/ProfilePage.vue"),
    meta: forMembers,
  },
  {
    path: "/profile/edit",
    name: AppPages.profileEdit,
    component: () => import("#pages/profile/ProfileEditPage.vue"),
    meta: forMembers,
  },
  {
    path: "/download",
    name: AppPages.download,
    component: () => import("#pages/download/DownloadPage.vue"),
    meta: { isLight: true },
  },
  {
    path: "/welcome",
    name: AppPages.welcome,
    component: WelcomePage,
    props: () => ({ isInvited: storedRequests.referral.isWaiting() || storedRequests.joinRoom.isWaiting() }),
    meta: { ...forGuests, isLight: true },
  },
  { path: "/:unknown(.*)*", redirect: "/welcome" },
];

let wasSignedIn = false;

export function guard(to: RouteLocationNormalized) {
  const signedIn = isSignedIn();
  wasSignedIn ||= signedIn;
  if (to.meta.requiresAuth && !signedIn) {
    // after a logout, a closing dialog may navigate back to this page, which the user has not asked for
    return { name: AppPages.welcome, query: wasSignedIn ? {} : { redirect: to.fullPath } };
  }
  // replaced, so that the user can't return to the page with the browser's back button
  if (to.meta.requiresGuest && signedIn) return { name: AppPages.chat, replace: true };
}

/** Removes the guest pages from the browser's history after a sign-in, so that the back button doesn't return to them. */
function forgetGuestPages(router: Router): void {
  /** The position of the first guest page in the history. */
  let firstPosition = Infinity;
  /** The path of the page that replaces it. Set while the router goes back there. */
  let replacement: string | undefined;
  router.beforeEach(({ meta }) => {
    const path = replacement;
    replacement = undefined;
    return path && meta.requiresGuest ? { path, replace: true } : undefined;
  });
  router.afterEach((to, _from, failure) => {
    if (failure) return;
    const { position } = history.state as { position: number };
    if (to.meta.requiresGuest) {
      firstPosition = Math.min(firstPosition, position);
      return;
    }
    if (to.meta.requiresAuth && position > firstPosition) {
      replacement = to.fullPath;
      router.go(firstPosition - position);
    }
    firstPosition = Infinity;
  });
}

async function waitForScripts(): Promise<void> {
  await withTimeout(loadLegacyScripts(), SCRIPTS_TIMEOUT_MS, "Chat scripts loading");
  bootStatus.setStep("auth");
}

/** Reloads the application to open a page whose code could not be loaded. Signed-in users are asked first. */
async function openAfterReload(path: string): Promise<void> {
  if (bootStatus.state !== "ready") return; // the boot screen reports it
  const reload = () => {
    location.hash = path;
    location.reload();
  };
  if (!isSignedIn() && (await isServerReachable())) reload();
  else await offerReload(reload);
}

export function createAppRouter() {
  const router = createRouter({ history: createWebHashHistory(), routes });
  forgetGuestPages(router);
  router.beforeEach(guard);
  router.beforeResolve(({ meta }) => (meta.isLight ? bootStatus.setStep("auth") : waitForScripts()));
  router.afterEach(({ meta, name }) => {
    if (meta.requiresGuest && !meta.isLight) prefetchForNewcomer(name === AppPages.register);
  });
  router.onError((_error, { fullPath }) => openAfterReload(fullPath));
  return router;
}

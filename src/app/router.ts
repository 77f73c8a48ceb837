/**
 * All pages. Each but the first that a guest sees loads its code at the first visit. Addresses live in the fragment, so
 * that any static host will do.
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
import { fetchForNewcomer, isSignedIn, openChatPage } from "#app/signedIn/index";
import { storedRequests } from "#app/storedRequests";
import { tellOfWrongLink } from "#app/wrongLink";

declare module "vue-router" {
  interface RouteMeta {
    requiresAuth?: boolean;
    requiresGuest?: boolean;
    /** Shows without the older client's scripts, which know keys and nodes. What needs them there waits for them. */
    isLight?: boolean;
  }
}

const SCRIPTS_TIMEOUT_MS = 30_000;

const forMembers = { requiresAuth: true, isLight: true };
const forGuests = { requiresGuest: true };

/** Keeps what the link asks for and goes on; the guard leads signed-in people to their chats. */
function keepInvitation({ query }: RouteLocationNormalized) {
  if (typeof query.ref === "string" && CHAIN_ADDRESS_PATTERN.test(query.ref)) storedRequests.referral.set(query.ref);
  else void tellOfWrongLink();
  return { name: AppPages.welcome, replace: true };
}

function keepRoom({ query }: RouteLocationNormalized) {
  if (isValidRoomId(query.room)) storedRequests.joinRoom.set(query.room);
  else void tellOfWrongLink();
  return { name: AppPages.welcome, replace: true };
}

const routes: RouteRecordRaw[] = [
  { path: "/invite", name: AppPages.invite, component: WelcomePage, beforeEnter: keepInvitation },
  { path: "/join", name: AppPages.joinRoom, component: WelcomePage, beforeEnter: keepRoom },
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
    // after a logout nobody has asked for the page: a closing dialog goes a step back in the browser's history
    return { name: AppPages.welcome, query: wasSignedIn ? {} : { redirect: to.fullPath } };
  }
  // whoever comes back through the browser's history finds no such page there again
  if (to.meta.requiresGuest && signedIn) return { name: AppPages.chat, replace: true };
}

/** Takes the guest pages out of the browser's history once somebody has signed in: the way back leads out, not to them. */
function forgetGuestPages(router: Router): void {
  let first = Infinity;
  /** What takes their place. */
  let shown: string | undefined;
  router.beforeEach(({ meta }) => {
    const path = shown;
    shown = undefined;
    return path && meta.requiresGuest ? { path, replace: true } : undefined;
  });
  router.afterEach((to, _from, failure) => {
    if (failure) return;
    const { position } = history.state as { position: number };
    if (to.meta.requiresGuest) return void (first = Math.min(first, position));
    if (to.meta.requiresAuth && position > first) {
      shown = to.fullPath;
      router.go(first - position);
    }
    first = Infinity;
  });
}

async function waitForScripts(): Promise<void> {
  await withTimeout(loadLegacyScripts(), SCRIPTS_TIMEOUT_MS, "Chat scripts loading");
  bootStatus.setStep("auth");
}

/** A page whose code could not be loaded. */
async function openAfterNewStart(path: string): Promise<void> {
  if (bootStatus.state !== "ready") return; // the boot screen tells of it
  const startAgain = () => {
    location.hash = path;
    location.reload();
  };
  if (!isSignedIn() && (await isServerReachable())) startAgain();
  else await offerReload(startAgain);
}

export function createAppRouter() {
  const router = createRouter({ history: createWebHashHistory(), routes });
  forgetGuestPages(router);
  router.beforeEach(guard);
  router.beforeResolve(({ meta }) => (meta.isLight ? bootStatus.setStep("auth") : waitForScripts()));
  router.afterEach(({ meta, name }) => {
    if (meta.requiresGuest && !meta.isLight) fetchForNewcomer(name === AppPages.register);
  });
  router.onError((_error, { fullPath }) => openAfterNewStart(fullPath));
  return router;
}

import type { Hcrypto } from "#entities/chat/crypto/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { loadPlatform, type AppInitializer } from "#entities/platform/appInitializer";
import { BlockchainSocketClient } from "#entities/platform/chainNotifications";
import { sleep } from "#shared/lib/async/timeout";
import { Timers } from "#shared/lib/async/timers";
import { legacyAppConfig } from "#entities/platform/legacyApp";
import { allTexts } from "#entities/platform/profileRecord";

const BLOCK_HEIGHT_INTERVAL_MS = 60_000;
/** Notifications of a changed own profile within this time cause one request. */
const OWN_PROFILE_DELAY_MS = 1000;

const socket = new BlockchainSocketClient();
const listeners = new Set<() => void>();

/** The node that reported the account's last transaction: it knows new coins first. */
let lastTransactionNode: string | undefined;
export const getLastTransactionNode = () => lastTransactionNode;

/** Calls the listener after every new block and every transaction of the account. The returned function removes it. */
export function onChainActivity(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

const notifyListeners = () => listeners.forEach((listener) => listener());

/** A change is accepted once two proxies have it, and the second may get it later than the one that sent the notification. */
const RELOAD_DELAYS_MS = [0, 3000, 15_000, 60_000];
const reloading = new Set<string>();

/** The socket reports the changed profiles of all users. Only those known to this account are loaded again. */
async function reloadProfile(address: string, signal: AbortSignal): Promise<void> {
  const people = useUserStore();
  const shown = people.getUser(address);
  if (reloading.has(address) || !shown) return;
  reloading.add(address);
  try {
    const platform = await loadPlatform();
    if (!(await platform.people.isCached(address))) return; // only another account of this device knows the user
    const before = JSON.stringify(allTexts(platform.getUserData(address) ?? shown)); // after a reload the platform has no data
    for (const delay of RELOAD_DELAYS_MS) {
      await sleep(delay);
      if (signal.aborted) return;
      await platform.loadUsersInfo([address], { update: true });
      const profile = platform.getUserData(address);
      if (signal.aborted || !profile || JSON.stringify(allTexts(profile)) === before) continue;
      const { unconfirmed } = profile;
      return people.setUser(address, { address, ...allTexts(profile), unconfirmed, cachedAt: Date.now() });
    }
  } finally {
    reloading.delete(address);
  }
}

/** Follows the chain for an account until `signal` aborts: the block height for encryption, coins, changed profiles. */
export function followChain(
  platform: AppInitializer,
  address: string,
  hcrypto: Hcrypto,
  signal: AbortSignal,
  onOwnProfileChange: () => void,
): void {
  let lastHeight = 0;
  /** Listeners are notified of any height, since they request the data themselves. The encryption gets a checked one. */
  const updateHeight = (height: number) => {
    if (signal.aborted || !height || height === lastHeight) return;
    lastHeight = height;
    hcrypto.setBlock({ height: platform.updateBlockHeight(height) });
    notifyListeners();
  };
  const fetchHeight = () => void platform.getBlockHeight().then(updateHeight);
  fetchHeight();
  const timers = new Timers();
  timers.repeat("height", BLOCK_HEIGHT_INTERVAL_MS, fetchHeight);

  socket.start({
    address,
    deviceId: legacyAppConfig.options.device,
    getSignature: () => legacyAppConfig.user.signature?.() ?? null,
    getApi: () => platform.api,
    getLastKnownBlock: () => hcrypto.currentblock.height,
    handlers: {
      onBlock: updateHeight,
      onTransaction(_txid, node) {
        lastTransactionNode = node ?? lastTransactionNode;
        notifyListeners();
      },
      onUserInfo(changed) {
        if (changed !== address)
          reloadProfile(changed, signal).catch((error: unknown) => console.warn("[auth] profile not reloaded:", error));
        else if (!timers.isRunning("own profile"))
          timers.start("own profile", OWN_PROFILE_DELAY_MS, onOwnProfileChange);
      },
    },
  });

  signal.addEventListener("abort", () => {
    timers.end();
    socket.stop();
    lastTransactionNode = undefined;
  });
}

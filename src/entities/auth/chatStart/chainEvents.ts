import type { Hcrypto } from "#entities/chat/crypto/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { loadPlatform, type AppInitializer } from "#entities/platform/appInitializer";
import { BlockchainSocketClient } from "#entities/platform/chainNotifications";
import { sleep } from "#shared/lib/async/timeout";
import { Timers } from "#shared/lib/async/timers";
import { legacyAppConfig } from "#entities/platform/instance";
import { allTexts } from "#entities/platform/profileRecord";

const BLOCK_HEIGHT_INTERVAL_MS = 60_000;
/** However often a proxy tells of it, the own profile is asked for once in so long. */
const OWN_PROFILE_PAUSE_MS = 1000;

const socket = new BlockchainSocketClient();
const listeners = new Set<() => void>();

/** The node that told of the account's last transaction: it knows new coins first. */
let lastTransactionNode: string | undefined;
export const getLastTransactionNode = () => lastTransactionNode;

/** Calls the listener after every new block and every transaction of the account, until the result is called. */
export function onChainActivity(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

const announce = () => listeners.forEach((listener) => listener());

/** A second proxy has to know of a change, and may hear of it later than the one that tells of it. */
const LOOK_AFTER_MS = [0, 3000, 15_000, 60_000];
const looking = new Set<string>();

/** The chain tells of everybody's changes: those of strangers are no concern of this page. */
async function reloadProfile(address: string, signal: AbortSignal): Promise<void> {
  const people = useUserStore();
  const shown = people.getUser(address);
  if (looking.has(address) || !shown) return;
  looking.add(address);
  try {
    const platform = await loadPlatform();
    if (!(await platform.people.isCached(address))) return; // another account of this device has
    const before = JSON.stringify(allTexts(platform.getUserData(address) ?? shown)); // after a reload only the latter is there
    for (const pause of LOOK_AFTER_MS) {
      await sleep(pause);
      if (signal.aborted) return;
      await platform.loadUsersInfo([address], { update: true });
      const profile = platform.getUserData(address);
      if (signal.aborted || !profile || JSON.stringify(allTexts(profile)) === before) continue;
      const { unconfirmed } = profile;
      return people.setUser(address, { address, ...allTexts(profile), unconfirmed, cachedAt: Date.now() });
    }
  } finally {
    looking.delete(address);
  }
}

/** Follows the chain for an account until `signal` ends it: the height for encryption, coins, changed profiles. */
export function followChain(
  platform: AppInitializer,
  address: string,
  hcrypto: Hcrypto,
  signal: AbortSignal,
  onOwnProfileChange: () => void,
): void {
  let told = 0;
  /** Whoever listens looks for themselves, so any height is news to them; the encryption gets one that can be true. */
  const noticeBlock = (height: number) => {
    if (signal.aborted || !height || height === told) return;
    told = height;
    hcrypto.setBlock({ height: platform.updateBlockHeight(height) });
    announce();
  };
  const fetchHeight = () => void platform.getBlockHeight().then(noticeBlock);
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
      onBlock: noticeBlock,
      onTransaction(_txid, node) {
        lastTransactionNode = node ?? lastTransactionNode;
        announce();
      },
      onUserInfo(changed) {
        if (changed !== address)
          reloadProfile(changed, signal).catch((error: unknown) => console.warn("[auth] profile not reloaded:", error));
        else if (!timers.isRunning("own profile"))
          timers.start("own profile", OWN_PROFILE_PAUSE_MS, onOwnProfileChange);
      },
    },
  });

  signal.addEventListener("abort", () => {
    timers.end();
    socket.stop();
    lastTransactionNode = undefined;
  });
}

import { StorageSerializers, useStorage } from "@vueuse/core";
import { computed, ref } from "vue";
import { settings } from "#shared/config/settings";
import { storageKey } from "#shared/lib/storage/storedValue";

/** "init": waiting for coins. "broadcasting": the profile is being sent. "confirming": waiting for a block with it. */
export type RegistrationPhase = "init" | "broadcasting" | "confirming" | "done" | "error";

export interface RegistrationProfile {
  name: string;
  language: string;
  about: string;
  /** Address of the uploaded picture. */
  image?: string;
}

interface PendingProfile extends RegistrationProfile {
  /** The proxies that have promised the first coins, and when the last one did. */
  promisedBy?: string[];
  promisedAt?: number;
}

/** Coins usually arrive within seconds, at worst with the next blocks. */
const COINS_TIMEOUT_MS = 2 * 60_000;
const CANCEL_AFTER_MS = 10 * 60_000;

/** Shared between tabs, and kept after a reload. */
const stored = <T>(name: string, fallback: T) =>
  useStorage<T>(storageKey(`registration_${name}`), fallback, undefined, {
    serializer: StorageSerializers.object,
    writeDefaults: false,
    flush: "sync",
  });

export function createRegistrationState() {
  /** Whether a new account waits for the chain. */
  const registrationPending = stored<boolean>("pending", false);
  /** The new account. Others on this device are not affected. */
  const registrationAddress = stored<string | null>("address", null);
  /** The profile, until it is published. */
  const registrationProfile = stored<(PendingProfile & { address?: string }) | null>("profile", null);
  registrationAddress.value ??= registrationProfile.value?.address ?? null; // where earlier versions stored it
  const registrationPhase = stored<RegistrationPhase>("phase", "init");
  const registrationPollElapsedMs = ref(0);
  const registrationPollAttempt = ref(0);
  const isFailed = computed(() => registrationPhase.value === "error");

  return {
    registrationPending,
    registrationAddress,
    registrationProfile,
    registrationPhase,
    registrationPollAttempt,
    /** Without the time in which the page was hidden or the device slept. */
    registrationPollElapsedMs,
    /** "timeout": the poll has given up. "network": it gets no responses, and goes on. */
    registrationErrorMessage: ref<"timeout" | "network" | null>(null),
    /** The chain has refused the name, and the user must choose another one. */
    registrationUsernameError: computed(
      () => isFailed.value && !registrationPending.value && registrationProfile.value !== null,
    ),
    /** The proxies whose promised coins have not arrived in time. Null if there is no other proxy to ask. */
    overdueProxies: computed(() => {
      const { promisedBy = [], promisedAt = Infinity } = registrationProfile.value ?? {};
      const isLate = registrationPollAttempt.value > 1 && Date.now() - promisedAt > COINS_TIMEOUT_MS;
      return !isFailed.value && isLate && promisedBy.length < settings.proxies.length ? promisedBy : null;
    }),
    canCancelRegistration: computed(
      () => isFailed.value || (registrationPending.value && registrationPollElapsedMs.value >= CANCEL_AFTER_MS),
    ),
  };
}

export type RegistrationState = ReturnType<typeof createRegistrationState>;

/** Whether this account's first profile is still being published. Nothing else may publish one meanwhile. */
export function isRegistering(state: RegistrationState, address: string): boolean {
  const isPending = state.registrationPending.value || state.registrationProfile.value !== null;
  return isPending && (state.registrationAddress.value ?? address) === address;
}

export function endRegistration(state: RegistrationState): void {
  state.registrationProfile.value = null;
  state.registrationErrorMessage.value = null;
  state.registrationPhase.value = "init";
  state.registrationPending.value = false;
  state.registrationAddress.value = null;
}

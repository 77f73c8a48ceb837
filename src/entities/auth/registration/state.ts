import { StorageSerializers, useStorage } from "@vueuse/core";
import { computed, ref } from "vue";
import { settings } from "#shared/config/settings";
import { storageKey } from "#shared/lib/storage/storedValue";

/** "init": waits for the coins; "broadcasting" and "confirming": the profile is on its way to the chain. */
export type RegistrationPhase = "init" | "broadcasting" | "confirming" | "done" | "error";

export interface RegistrationProfile {
  name: string;
  language: string;
  about: string;
  /** Address of the uploaded picture. */
  image?: string;
}

interface PendingProfile extends RegistrationProfile {
  /** The proxies that have promised its first coins, and when the last one did. */
  promisedBy?: string[];
  promisedAt?: number;
}

/** Coins come within seconds, at worst with the next blocks. */
const COINS_LATE_MS = 2 * 60_000;
const CANCEL_AFTER_MS = 10 * 60_000;

/** Survives a reload, and is the same in all tabs. */
const stored = <T>(name: string, fallback: T) =>
  useStorage<T>(storageKey(`registration_${name}`), fallback, undefined, {
    serializer: StorageSerializers.object,
    writeDefaults: false,
    flush: "sync",
  });

export function createRegistrationState() {
  /** A new account waits for the chain. */
  const registrationPending = stored<boolean>("pending", false);
  /** For which account: the others of this device go on as ever. */
  const registrationAddress = stored<string | null>("address", null);
  /** What is still to be published. */
  const registrationProfile = stored<(PendingProfile & { address?: string }) | null>("profile", null);
  registrationAddress.value ??= registrationProfile.value?.address ?? null; // there, earlier versions kept it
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
    /** Without the time in which nobody looked. */
    registrationPollElapsedMs,
    /** Why the poll gave up, or that it gets no answers for now. */
    registrationErrorMessage: ref<"timeout" | "network" | null>(null),
    /** The chain refuses the name: another one is wanted. */
    registrationUsernameError: computed(
      () => isFailed.value && !registrationPending.value && registrationProfile.value !== null,
    ),
    /** The proxies that have promised coins and sent none, while there is another one to ask. */
    brokenPromises: computed(() => {
      const { promisedBy = [], promisedAt = Infinity } = registrationProfile.value ?? {};
      const isLate = registrationPollAttempt.value > 1 && Date.now() - promisedAt > COINS_LATE_MS;
      return !isFailed.value && isLate && promisedBy.length < settings.proxies.length ? promisedBy : null;
    }),
    canCancelRegistration: computed(
      () => isFailed.value || (registrationPending.value && registrationPollElapsedMs.value >= CANCEL_AFTER_MS),
    ),
  };
}

export type RegistrationState = ReturnType<typeof createRegistrationState>;

/** Whether this account's first profile is still on its way: nothing else may publish one meanwhile. */
export function isRegistering(state: RegistrationState, address: string): boolean {
  const isOpen = state.registrationPending.value || state.registrationProfile.value !== null;
  return isOpen && (state.registrationAddress.value ?? address) === address;
}

export function endRegistration(state: RegistrationState): void {
  state.registrationProfile.value = null;
  state.registrationErrorMessage.value = null;
  state.registrationPhase.value = "init";
  state.registrationPending.value = false;
  state.registrationAddress.value = null;
}

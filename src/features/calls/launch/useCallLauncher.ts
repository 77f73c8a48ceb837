/**
 * Starts a built-in call, which is for two people, or sends a link to a meeting on another service. Users who have set up
 * such links choose in the `CallProviderPicker`. A conversation provides one launcher to all its components.
 */
import { computed, inject, provide, ref, shallowRef, type InjectionKey } from "vue";
import { sendCallLink } from "#entities/chat/actions/index";
import type { CallProvider } from "#entities/chat/db/index";
import type { DisplayRoom } from "#entities/chat/types";
import { useTranslator } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { useCallService, useCallStore, type CallType } from "../index";
import { useCallProviders } from "./useCallProviders";

export type CallOption = { type: "native" } | { type: "external"; provider: CallProvider };

const launcherKey: InjectionKey<ReturnType<typeof provideCallLauncher>> = Symbol("call launcher");

export function provideCallLauncher() {
  const providers = useCallProviders();
  const { startCall } = useCallService();
  const { t } = useTranslator();
  const { toast } = useToast();

  const pickerOpen = ref(false);
  const pickerOptions = shallowRef<CallOption[]>([]);
  const pickerAnchor = shallowRef<HTMLElement | null>(null);
  let roomId = "";
  let callType: CallType = "voice";

  const call = useCallStore();
  /** Only a minimized call disables the call buttons. A larger one covers them, and disabling them would lose the focus. */
  const isBusy = computed(() => call.isInCall && call.minimized);
  const canCall = ({ isGroup }: DisplayRoom) => !isGroup || providers.value.length > 0;

  /** Opens the picker beside the pressed element if there are several options. */
  function launch(room: DisplayRoom, type: CallType, anchor: HTMLElement | null): void {
    const options = providers.value.map((provider): CallOption => ({ type: "external", provider }));
    if (!room.isGroup) options.unshift({ type: "native" });
    roomId = room.id;
    callType = type;
    pickerOptions.value = options;
    pickerAnchor.value = anchor;
    if (options.length > 1) pickerOpen.value = true;
    else if (options.length) pick(options[0]);
  }

  /** Awaits nothing before the link is sent: browsers open the meeting's window only right after a click. */
  function pick(option: CallOption): void {
    pickerOpen.value = false;
    if (option.type === "native") return void startCall(roomId, callType);
    void sendCallLink(roomId, option.provider).then((isStored) => {
      if (!isStored) toast(t("call.failed"), "error");
    });
  }

  const closePicker = () => void (pickerOpen.value = false);
  const launcher = { pickerOpen, pickerOptions, pickerAnchor, isBusy, canCall, launch, pick, closePicker };
  provide(launcherKey, launcher);
  return launcher;
}

/** Undefined outside of a conversation. */
export const useCallLauncher = () => inject(launcherKey, undefined);

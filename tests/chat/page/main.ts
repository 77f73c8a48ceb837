/** A page with accounts and chats, but without screens. Tests call its functions through `engine`, as screens would. */
import "#shared/lib/loading/polyfills";
import { createPinia, setActivePinia } from "pinia";
import { useAuthStore } from "#entities/auth/index";
import { loadLegacyScripts } from "#entities/platform/scriptLoading";
import { useContacts } from "#entities/chat/contacts/index";
import { localToMessages } from "#entities/chat/db/index";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import { followCalls, permissionDeniedInfo, relayQuestion, useCallService, useCallStore } from "#features/calls/index";
import { loadCurrentTexts } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { openVault } from "#shared/lib/storage/vault";
import * as actions from "./actions";
import * as calls from "./calls";

setActivePinia(createPinia());
await Promise.all([openVault(), loadLegacyScripts(), loadCurrentTexts()]);

followCalls();
const auth = useAuthStore();
if (auth.isAuthenticated) void auth.initMatrix();

const engine = {
  ...actions,
  ...calls,
  call: useCallStore(),
  phone: useCallService(),
  permissionDeniedInfo,
  relayQuestion,
  toast: useToast(),
  auth,
  /** The store of the active account. */
  get chat() {
    return useChatStore();
  },
  get contacts() {
    return useContacts();
  },
  service: getMatrixClientService,

  /** The messages of a conversation, from the database. */
  async messages(roomId: string) {
    const rows = await useChatStore().getDbKit().messages.getMessages(roomId, 1000);
    return localToMessages(rows, undefined, auth.address!);
  },
};

type Engine = typeof engine;
declare global {
  var engine: Engine;
}
globalThis.engine = engine;

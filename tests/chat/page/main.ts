/** The accounts and their chat without any screen. The tests call what a screen would; the start is that of the application. */
import "#shared/lib/polyfills";
import { createPinia, setActivePinia } from "pinia";
import { useAuthStore } from "#entities/auth/index";
import { loadLegacyScripts } from "#entities/auth/platform/scriptLoading";
import { useContacts } from "#entities/chat/contacts/index";
import { localToMessages } from "#entities/chat/db/index";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import { openVault } from "#shared/lib/vault";

setActivePinia(createPinia());
await Promise.all([openVault(), loadLegacyScripts()]);

const auth = useAuthStore();
const chat = useChatStore();
const contacts = useContacts();
const kit = () => chat.getDbKit();

if (auth.isAuthenticated) void auth.initMatrix();

const engine = {
  auth,
  chat,
  contacts,
  kit,
  service: getMatrixClientService,

  sendText: (roomId: string, content: string) =>
    kit().syncEngine.submit({ roomId, senderId: auth.address!, content }, "send_message", { content }),

  /** The room as the database has it, in the order of the conversation. */
  async messages(roomId: string) {
    const rows = await kit().messages.getMessages(roomId, 1000);
    return localToMessages(rows, undefined, auth.address!);
  },
};

export type Engine = typeof engine;

declare global {
  var engine: Engine;
}
globalThis.engine = engine;

import { useChatStore } from "#entities/chat/store/index";

/** The signed-in account's database and outbox. Ask once, before anything is awaited. */
export const currentKit = () => useChatStore().getDbKit();

/** Shows a room of the chat beside a stream. The page must have loaded the chat component. */

interface ChatCore {
  mtrx?: { client?: object };
  createStreamRoom(name: string): Promise<string>;
}
interface ChatView {
  renderChatToElement(element: Element | null, roomId: string, options: { style: "stream" }): Promise<unknown>;
}

const page = globalThis as { core?: ChatCore; matrixchat?: { mtrx: { core: ChatView } } };
const ROOM = "streamRoom";
const CHECK_INTERVAL_MS = 1000;

export function buildChat(roomId?: string): void {
  const room = roomId || localStorage.getItem(ROOM);
  if (!room) return console.error("missing:roomId");
  if (!page.core?.mtrx?.client || !page.matrixchat) return void setTimeout(buildChat, CHECK_INTERVAL_MS, roomId);
  page.matrixchat.mtrx.core
    .renderChatToElement(document.querySelector("#exported div"), room, { style: "stream" })
    .then((result) => console.log("stream", result), console.error);
}

async function createRoom(): Promise<void> {
  const room = await page.core!.createStreamRoom(`ForTest-${Math.random().toString(32).slice(2)}`);
  console.log("stream", room);
  localStorage.setItem(ROOM, room);
  buildChat(room);
}

/** Makes the page's button for a new room work, if there is one. */
export function bindCreateButton(): void {
  const button = document.getElementById("create-chat");
  if (button) button.onclick = () => void createRoom().catch(console.error);
}

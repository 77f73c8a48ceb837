/** The methods of the chat component, which is not part of this project. */
import type { MatrixChat } from "./index";
import type { ChatScreen } from "./screen";

export interface ChatCore extends Partial<Pick<ChatScreen, "apptochat" | "backtoapp" | "activeChange">> {
  update(state: { block: { height: number } }): void;
  /** Reduces rendering while the chat is hidden. */
  hideOptimization(isHidden: boolean): void;
  hideInParent(isHidden: boolean): void;
  readonly hiddenInParent?: boolean;
  externalLink(chat: MatrixChat): void;
  destroyExternalLink(): void;
  /** Three ways to open a page of the chat. */
  gotoRoute(link: string): void;
  gopage(link: string): void;
  goto(roomId: string): void;
  connect(address: string): Promise<unknown>;
  joinRoom(room: string): Promise<unknown>;
  share(sharing: object): Promise<unknown>;
  cancelshare?(): void;
  /** Whether the back gesture may leave the chat. */
  canback?(): boolean;
  readonly isactive?: boolean | (() => boolean);
  getNotificationsCount(): number;
  updateUser(): void;
  mtrx: {
    shareInChat(roomId: string, sharing: { urls: string[] }): Promise<unknown>;
    deactivateAccount(): Promise<unknown>;
    transaction(roomId: string, id: string): unknown;
    fastsync(): unknown;
  };
}

/** A message or invitation, as the chat component reports it. */
export interface ChatEvent {
  ctype?: string;
  /** The picture and name of the sender or the room. */
  icon?: string;
  title?: string;
  roomId: string;
  event?: {
    event?: {
      type?: string;
      content?: { msgtype?: string; message?: string };
      decrypted?: { body?: string };
    };
  };
}

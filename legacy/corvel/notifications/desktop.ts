import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { drawRoundedImage } from "../../lib/pictures";
import { elementFrom, Markup } from "../../toolkit/markup";

const PICTURE_SIZE = { side: 200, radius: 100 };

/** Shows a notification's HTML as a system notification, by the desktop shell. */
export async function showOnDesktop(html: string, more: object = {}): Promise<void> {
  const element = elementFrom(new Markup(`<div>${html}</div>`));
  const textOf = (selector: string) =>
    [...element.querySelectorAll(selector)]
      .map(({ textContent }) => textContent.trim())
      .join(" ")
      .trim();
  const [title, body] = [textOf(".caption"), textOf(".tips")];
  // "*" stands for no picture
  const picture = element.querySelector("[image]")?.getAttribute("image");
  const { side, radius } = PICTURE_SIZE;
  const image = picture && picture !== "*" ? await drawRoundedImage(picture, radius, side, side) : "";
  desktopIpc?.send("electron-notification-small", { title, body, image, ...more });
}

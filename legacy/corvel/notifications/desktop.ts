import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { drawRoundedImage } from "../../lib/pictures";
import { elementFrom, Markup } from "../../toolkit/markup";

const PICTURE = { side: 200, radius: 100 };

/** The markup of a notice as a notification of the desktop shell's system. */
export async function showOnDesktop(html: string, more: object = {}): Promise<void> {
  const element = elementFrom(new Markup(`<div>${html}</div>`));
  const textOf = (selector: string) =>
    [...element.querySelectorAll(selector)]
      .map(({ textContent }) => textContent.trim())
      .join(" ")
      .trim();
  const [title, body] = [textOf(".caption"), textOf(".tips")];
  const picture = element.querySelector("[image]")?.getAttribute("image");
  const { side, radius } = PICTURE;
  const image = picture && picture !== "*" ? await drawRoundedImage(picture, radius, side, side) : "";
  desktopIpc?.send("electron-notification-small", { title, body, image, ...more });
}

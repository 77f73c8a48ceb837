/** For pages with a live stream: `buildChat` shows the stream's chat room beside it. */
import { bindCreateButton, buildChat } from "./toolkit/streamChat";

// `_SEO` is null unless the page is rendered for search engines
Object.assign(globalThis, { _SEO: null, buildChat });
bindCreateButton();

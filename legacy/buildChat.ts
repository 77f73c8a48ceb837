import { bindCreateButton, buildChat } from "./toolkit/streamChat.ts";

Object.assign(globalThis, { _SEO: null, buildChat });
bindCreateButton();

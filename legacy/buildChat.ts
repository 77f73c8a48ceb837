import { bindCreateButton, buildChat } from "./toolkit/streamChat";

Object.assign(globalThis, { _SEO: null, buildChat });
bindCreateButton();

/** A simple editor for bold and italic text and links. HTML that isn't allowed is shown as text. */
import { superXSS } from "../../../lib/index";
import { icon } from "../../dialog";
import { inputDialogNew } from "../../inputDialog";
import { elementFrom, markup } from "../../markup";
import type { Field } from "./field";

/**
 * Places an editor after the original field and hides that field. The text passes through
 * `superXSS` on its way into the editor, and again when the editor loses the focus, before it goes
 * to the field and the parameter. The buttons act on the current selection, so a click on them
 * must not lose it. While the link dialog is open, leaving the editor stores nothing.
 */
const TOOLS = { bold: "Bold", italic: "Italic", link: "Link" };

function askForLink(editor: HTMLElement, onDestroy: () => void): void {
  // The dialog can take the focus and the selection, so the range is kept here and restored before
  // the link is created.
  const selected = getSelection()!.getRangeAt(0);
  const success = ([address]: [string]) => {
    editor.focus();
    getSelection()!.setBaseAndExtent(
      selected.startContainer,
      selected.startOffset,
      selected.endContainer,
      selected.endOffset,
    );
    document.execCommand("createLink", false, address);
  };
  inputDialogNew({ values: [{ label: "Link", type: "url", placeholder: "https://" }], success, onDestroy });
}

export function bindRichText({ parameter, block: [area] }: Field): void {
  const buttons = Object.entries(TOOLS).map(
    ([tool, name]) =>
      markup`<button type="button" tool="${tool}" aria-label="${name}">${icon(`fas fa-${tool}`)}</button>`,
  );
  const box = elementFrom(
    markup`<div class="editor"><div class="tools">${buttons}</div><div class="content" contenteditable="true" role="textbox" aria-multiline="true" aria-label="${parameter.name || parameter.placeholder}"></div></div>`,
  );
  const editor = box.querySelector<HTMLElement>(".content")!;
  let isAsking = false;
  editor.innerHTML = superXSS(area.value);
  box.addEventListener("mousedown", (event) => {
    if (!editor.contains(event.target as Node)) event.preventDefault(); // keeps the selection
  });
  box.addEventListener("click", ({ target }) => {
    const tool = (target as Element).closest("[tool]")?.getAttribute("tool");
    if (!tool) return;
    editor.focus();
    if (tool !== "link") return void document.execCommand(tool);
    // Set before the dialog opens: a blur at that moment could rewrite the editor's HTML and
    // detach the nodes that the kept range refers to.
    isAsking = true;
    askForLink(editor, () => {
      // Cleared so that the next blur stores the content, including a new link.
      isAsking = false;
      editor.focus();
    });
  });
  editor.addEventListener("blur", () => {
    if (isAsking) return;
    const cleaned = superXSS(editor.innerHTML);
    if (cleaned !== editor.innerHTML) editor.innerHTML = cleaned;
    area.value = cleaned;
    parameter.set(cleaned);
  });
  area.hidden = true;
  area.after(box);
}

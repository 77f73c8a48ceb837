/** Functions for inserting content, with the signatures that the older client's pages expect. */
import { elementsOf, forCaller, type Elements } from "./selection";

type Content = string | Elements;
type Operation = "before" | "after" | "append" | "prepend" | "replaceChildren" | "replaceWith";

function nodesOf(content: Content): Node[] {
  if (typeof content !== "string") return elementsOf(content);
  const template = document.createElement("template");
  template.innerHTML = content;
  return [...template.content.childNodes];
}

/** Each target gets a copy of the content. Existing elements are moved to the last target. */
function insert(operation: Operation, selection: Elements, content: Content): Node[] {
  const targets = elementsOf(selection);
  return targets.flatMap((target, i) => {
    const nodes = nodesOf(content).map((node) => (i < targets.length - 1 ? node.cloneNode(true) : node));
    target[operation](...nodes);
    return nodes;
  });
}
const createInserter = (operation: Operation) => (selection: Elements, content: Content) =>
  void insert(operation, selection, content);

export const before = createInserter("before");
export const after = createInserter("after");
export const append = createInserter("append");
export const prepend = createInserter("prepend");
export const html = createInserter("replaceChildren");

export function replaceWith(selection: Elements, content: Content): Elements {
  const elements = insert("replaceWith", selection, content).filter((node) => node instanceof Element);
  return forCaller(elements.length === 1 ? elements[0] : elements);
}

/** Places the caret in a child node of the element. */
export function ecaretPosition(selection: Elements, child: number, offset: number): void {
  getSelection()?.collapse(elementsOf(selection)[0].childNodes[child], offset);
}

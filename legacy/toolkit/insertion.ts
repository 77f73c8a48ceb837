/** Changes of the page as the older client's pages write them. */
import { elementsOf, forCaller, type Elements } from "./selection";

type Content = string | Elements;
type Operation = "before" | "after" | "append" | "prepend" | "replaceChildren" | "replaceWith";

function nodesOf(content: Content): Node[] {
  if (typeof content !== "string") return elementsOf(content);
  const template = document.createElement("template");
  template.innerHTML = content;
  return [...template.content.childNodes];
}

/** Each target gets the content; what is on the page already goes to the last one. */
function insert(operation: Operation, selection: Elements, content: Content): Node[] {
  const targets = elementsOf(selection);
  return targets.flatMap((target, i) => {
    const nodes = nodesOf(content).map((node) => (i < targets.length - 1 ? node.cloneNode(true) : node));
    target[operation](...nodes);
    return nodes;
  });
}
const inserting = (operation: Operation) => (selection: Elements, content: Content) =>
  void insert(operation, selection, content);

export const before = inserting("before");
export const after = inserting("after");
export const append = inserting("append");
export const prepend = inserting("prepend");
export const html = inserting("replaceChildren");

export function replaceWith(selection: Elements, content: Content): Elements {
  const elements = insert("replaceWith", selection, content).filter((node) => node instanceof Element);
  return forCaller(elements.length === 1 ? elements[0] : elements);
}

/** Puts the caret into a child of the element. */
export function ecaretPosition(selection: Elements, child: number, offset: number): void {
  getSelection()?.collapse(elementsOf(selection)[0].childNodes[child], offset);
}

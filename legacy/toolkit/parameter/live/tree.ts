/** Handles choices in nested groups. Only open groups are rendered. */
import { listen } from "../../selection";
import type { Nodes, TreeNode } from "../tree";
import { openGroupsOf } from "../treeInput";
import type { Field } from "./field";

/**
 * Keeps the checkboxes of a nested choice in step with the parameter's chosen nodes. A changed box
 * leads to `add` or `remove`, which work out what enters and what leaves the choice; `change` then
 * stores the composed ids. Opening a group or searching renders markup anew, so these paths also
 * end with `updateCheckboxes`. The `active` flag on the shared nodes tells which groups are open.
 */
const nodesById = (nodes: TreeNode[]): Nodes => Object.fromEntries(nodes.map((node) => [node.id, node]));

export function bindTree({ parameter, block: [block] }: Field): void {
  const top = block.querySelector(".chinputsv")!;

  // Unticks all rendered boxes, then ticks those of the chosen nodes. A chosen node without a
  // rendered box is skipped.
  function updateCheckboxes(): void {
    const boxes = new Map<string, HTMLInputElement>();
    for (const box of block.querySelectorAll<HTMLInputElement>("input.checkbox")) {
      box.checked = false;
      boxes.set(box.value, box);
    }
    const value = ({ id }: TreeNode) => {
      const box = boxes.get(String(id));
      if (box) box.checked = true;
    };
    const group = (node: TreeNode, _level: number, _position: number, next: () => void) => {
      value(node);
      // Boxes inside a closed group aren't rendered, so there is nothing to tick below it.
      if (node.active) next();
    };
    parameter.every({ group, value }, parameter.chosenNodes);
  }

  /** If all choices of a group are selected, the group is selected instead. */
  function add(node: TreeNode): void {
    if (parameter.parentselected(node)) return;
    let current = node;
    // If a group holds 1 and 2 and 1 is already selected, adding 2 moves `current` up to the
    // group. The climb goes on while each further parent is completed in turn.
    while (current.parent && parameter.childselected(current.parent, nodesById([current]))) current = current.parent;
    const inside: TreeNode[] = [];
    const group = (found: TreeNode, _level: number, _position: number, next: () => void) => {
      inside.push(found);
      next();
    };
    // Everything below the selected node leaves the choice, since that node now stands for it.
    parameter.every({ group, value: (found) => inside.push(found) }, current.values ?? []);
    change(nodesById([current]), nodesById(inside));
  }

  /** If the node is part of a selected group, the group's other choices stay selected. */
  function remove(node: TreeNode): void {
    const chosen = parameter.parentselected(node);
    const remaining: TreeNode[] = [];
    // Climbs from the node to the selected group and keeps the siblings on each level. If group A
    // holds B and C, and B holds 1 and 2, removing 1 from a selected A keeps 2 and C. Without a
    // selected group, nothing is collected.
    for (let child = node; chosen && child !== chosen; child = child.parent!)
      remaining.push(...child.parent!.values!.filter((other) => other !== child));
    // The node's `parents` are removed as well, because a group that lost a choice no longer
    // counts as selected.
    change(nodesById(remaining), nodesById([node, ...(node.parents ?? [])]));
  }

  const change = (adding: Nodes, removing: Nodes) => {
    parameter.set(Object.keys(parameter.composeValues(adding, removing)));
    updateCheckboxes();
  };

  function toggle(entry: Element): void {
    const group = parameter.treemap[entry.getAttribute("groupid")!];
    group.active = !group.active;
    entry.classList.toggle("active", group.active);
    const level = Number(entry.getAttribute("level")) + 1;
    entry.querySelector(".vmt_group_params")!.innerHTML = group.active
      ? parameter.renderLevel(group.values, level)
      : "";
    updateCheckboxes();
  }

  function search({ key, target }: KeyboardEvent): void {
    const input = target as HTMLInputElement;
    const text = input.value;
    parameter.clear();
    // Enter picks a node only if the text is exactly its key in `treemap`. The `hasOwn` check
    // keeps a text like "constructor" from matching an inherited property.
    const node = key === "Enter" && Object.hasOwn(parameter.treemap, text) && parameter.treemap[text];
    if (node) {
      add(node);
      input.value = "";
    }
    const found = !node && text.length > 1 ? parameter.searchValues(text) : null;
    const filters = found ? openGroupsOf(Object.values(found), ({ id }) => Boolean(found[id])) : undefined;
    top.innerHTML = parameter.renderLevel(undefined, 0, filters);
    updateCheckboxes();
  }

  // Listening on the block also covers groups and boxes that are rendered later.
  block.addEventListener("click", ({ target }) => {
    const panel = (target as Element).closest(".vmt_panel");
    if (panel) toggle(panel.closest(".vmt_group")!);
  });
  listen(block, "change", ({ target }) => {
    const box = target as HTMLInputElement;
    const node = box.matches(".checkbox") && parameter.treemap[box.value];
    if (node) (box.checked ? add : remove)(node);
  });
  const field = block.querySelector<HTMLInputElement>(".autoSearch");
  if (field) {
    field.addEventListener("keydown", (event) => event.key === "Enter" && event.preventDefault()); // doesn't submit the form
    listen(field, "keyup", (event) => search(event as KeyboardEvent));
  }
  updateCheckboxes();
}

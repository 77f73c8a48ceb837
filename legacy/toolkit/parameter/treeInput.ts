import { icon } from "../dialog";
import { Markup, markup } from "../markup";
import type { Parameter } from "./model";
import type { TreeNode } from "./tree";

/** Decide which nodes are shown. A group is shown if either function accepts it. */
export interface Filters {
  /** Whether the group is shown open. */
  group(node: TreeNode): boolean;
  value(node: TreeNode): boolean;
}

function box(parameter: Parameter, node: TreeNode): Markup {
  const id = `checkbox_${parameter.id}${node.id}`;
  const { valueTemplate } = parameter.options;
  const label = valueTemplate ? new Markup(valueTemplate(node)) : node.name;
  return markup`<div class="vmt_checkbox"><input type="checkbox" class="checkbox" elementsid="${id}" id="${id}" value="${node.id}" ${parameter.disabled && "disabled"}><label for="${id}">${label}</label></div>`;
}

export function treeLevel(parameter: Parameter, values?: TreeNode[], level = 0, filters?: Filters): Markup {
  const entries: Markup[] = [];
  const group = (node: TreeNode, depth: number) => {
    const isOpen = Boolean(filters?.group(node) || node.active);
    if (filters && !isOpen && !filters.value(node)) return;
    const inner = isOpen && treeLevel(parameter, node.values, depth + 1, filters);
    const toggle = markup`<button type="button" class="vmt_panel" aria-label="${node.name}"><span class="vmt_panel_wrapper">${icon("fas fa-angle-up")}</span></button>`;
    entries.push(
      markup`<div class="vmt_group ${isOpen && "active"}" level="${depth}" groupid="${node.id}"><div class="vmt_name table">${box(parameter, node)}${toggle}</div><div class="vmt_group_params">${inner}</div></div>`,
    );
  };
  const value = (node: TreeNode, depth: number) => {
    if (filters && !filters.value(node)) return;
    entries.push(markup`<div class="vmt_value" level="${depth}" groupid="${node.id}">${box(parameter, node)}</div>`);
  };
  parameter.every({ group, value }, values, level);
  return markup`<div class="nextlevel">${entries}</div>`;
}

/** Opens all groups that contain the nodes, and returns filters for them. `isShown` decides about other nodes. */
export function openGroupsOf(nodes: TreeNode[], isShown: (node: TreeNode) => boolean): Filters {
  const groups = new Set(nodes.flatMap(({ parents = [] }) => parents));
  for (const group of groups) group.active = true;
  return { group: (node) => groups.has(node), value: isShown };
}

export function treeInput(parameter: Parameter, isOpen?: boolean): Markup {
  const filters = isOpen ? openGroupsOf(parameter.chosenNodes, () => true) : undefined;
  const search =
    parameter.autoSearch &&
    markup`<div class="autoSearchWrapper"><input type="text" class="autoSearch" elementsid="autoSearch_input" placeholder="Search Code"></div>`;
  return markup`<div class="vmt_valuesmultitree" pid="${parameter.id}">${search}<div class="chinputsv">${treeLevel(parameter, undefined, 0, filters)}</div></div>`;
}

/** Choices in nested groups. Selecting a group selects everything in it. */
export interface TreeNode {
  id: string;
  name: string;
  /** Whether the group is open. */
  active?: boolean;
  /** Set for groups only. */
  values?: TreeNode[];
  parent?: TreeNode;
  /** All enclosing groups, innermost first. */
  parents?: TreeNode[];
}

/** Nodes by id. The values are not used. */
export type Nodes = Record<string, unknown>;

interface Visitor {
  /** Calling `next` visits the children. */
  group(node: TreeNode, level: number, position: number, next: () => void): void;
  value(node: TreeNode, level: number, position: number): unknown;
}

/** Callers use "names" for the property `name`. */
const propertyReader =
  (key = "id") =>
  (node: TreeNode) =>
    node[(key === "names" ? "name" : key) as "id"];

export class ChoiceTree {
  /** The ids of the selected nodes. */
  value: any;
  possibleValues: any[] = [];
  treemap: Record<string, TreeNode> = Object.create(null);

  every = (actions: Visitor, values: TreeNode[] = this.possibleValues, level = 0): void => {
    for (const [position, node] of values.entries()) {
      if (!node) continue;
      const next = () => this.every(actions, node.values, level + 1);
      if (node.values) actions.group(node, level, position, next);
      else actions.value(node, level, position);
    }
  };

  preparemap = (): void => {
    this.treemap = Object.create(null);
    this.every({
      group: (node, _level, _position, next) => {
        this.treemap[node.id] = node;
        for (const child of node.values!) {
          child.parent = node;
          child.parents ??= [node, ...(node.parents ?? [])];
        }
        next();
      },
      value: (node) => {
        this.treemap[node.id] = node;
        node.active = false;
      },
    });
  };

  /** Collapses all groups. */
  clear = (): void => {
    for (const node of Object.values(this.treemap)) node.active = false;
  };

  get chosenNodes(): TreeNode[] {
    return this.value.map((id: string) => this.treemap[id]).filter(Boolean);
  }

  convertValues = (key?: string): string[] => this.chosenNodes.map(propertyReader(key));

  /** Includes all choices in selected groups. */
  convertValuesToAll = (key?: string, withgroup?: boolean): string[] => {
    const found: TreeNode[] = [];
    const group: Visitor["group"] = (node, _level, _position, next) => {
      if (withgroup) found.push(node);
      next();
    };
    this.every({ group, value: (node) => found.push(node) }, this.chosenNodes);
    return found.map(propertyReader(key));
  };

  /** The ids that would be selected after the change. */
  composeValues = (adding: Nodes = {}, removing: Nodes = {}): Record<string, true> => {
    const ids = [...this.value.map(String), ...Object.keys(adding)].filter((id) => !Object.hasOwn(removing, id));
    return Object.assign(Object.create(null), Object.fromEntries(ids.map((id) => [id, true])));
  };

  childselected = (group: TreeNode, adding?: Nodes, removing?: Nodes): boolean => {
    const chosen = this.composeValues(adding, removing);
    return group.values!.every(({ id }) => chosen[id]);
  };

  /** The node itself or its closest enclosing group that is selected. */
  parentselected = (node: TreeNode, adding?: Nodes, removing?: Nodes): TreeNode | undefined => {
    const chosen = this.composeValues(adding, removing);
    let nearest: TreeNode | undefined = node;
    while (nearest && !chosen[nearest.id]) nearest = nearest.parent;
    return nearest;
  };

  searchValues = (text: string): Record<string, TreeNode> => {
    const query = text.toLowerCase();
    const found = Object.entries(this.treemap).filter(
      ([id, { name }]) => id === query || name.toLowerCase().includes(query),
    );
    return Object.assign(Object.create(null), Object.fromEntries(found));
  };
}

/** The choices of a field that stand in groups. A group that is chosen stands for all that is in it. */
export interface TreeNode {
  id: string;
  name: string;
  /** Of a group: it is open. */
  active?: boolean;
  /** Only groups have them. */
  values?: TreeNode[];
  parent?: TreeNode;
  /** The nearest group first. */
  parents?: TreeNode[];
}

/** By id. */
export type Nodes = Record<string, unknown>;

interface Walk {
  /** The children are walked when it calls `next`. */
  group(node: TreeNode, level: number, position: number, next: () => void): void;
  value(node: TreeNode, level: number, position: number): unknown;
}

/** Callers say "names" for the field `name`. */
const reader =
  (key = "id") =>
  (node: TreeNode) =>
    node[(key === "names" ? "name" : key) as "id"];

export class ChoiceTree {
  /** Ids of the chosen nodes, for a field with such choices. */
  value: any;
  possibleValues: any[] = [];
  treemap: Record<string, TreeNode> = Object.create(null);

  every = (actions: Walk, values: TreeNode[] = this.possibleValues, level = 0): void => {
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

  /** Closes all groups. */
  clear = (): void => {
    for (const node of Object.values(this.treemap)) node.active = false;
  };

  get chosenNodes(): TreeNode[] {
    return this.value.map((id: string) => this.treemap[id]).filter(Boolean);
  }

  convertValues = (key?: string): string[] => this.chosenNodes.map(reader(key));

  /** Of all leaves that the value stands for. */
  convertValuesToAll = (key?: string, withgroup?: boolean): string[] => {
    const found: TreeNode[] = [];
    const group: Walk["group"] = (node, _level, _position, next) => {
      if (withgroup) found.push(node);
      next();
    };
    this.every({ group, value: (node) => found.push(node) }, this.chosenNodes);
    return found.map(reader(key));
  };

  /** What would be chosen after a change. */
  composeValues = (adding: Nodes = {}, removing: Nodes = {}): Record<string, true> => {
    const ids = [...this.value.map(String), ...Object.keys(adding)].filter((id) => !Object.hasOwn(removing, id));
    return Object.assign(Object.create(null), Object.fromEntries(ids.map((id) => [id, true])));
  };

  childselected = (group: TreeNode, adding?: Nodes, removing?: Nodes): boolean => {
    const chosen = this.composeValues(adding, removing);
    return group.values!.every(({ id }) => chosen[id]);
  };

  /** The nearest one that is chosen, of the node and the groups around it. */
  parentselected = (node: TreeNode, adding?: Nodes, removing?: Nodes): TreeNode | undefined => {
    const chosen = this.composeValues(adding, removing);
    let nearest: TreeNode | undefined = node;
    while (nearest && !chosen[nearest.id]) nearest = nearest.parent;
    return nearest;
  };

  searchValues = (text: string): Record<string, TreeNode> => {
    const wanted = text.toLowerCase();
    const found = Object.entries(this.treemap).filter(
      ([id, { name }]) => id === wanted || name.toLowerCase().includes(wanted),
    );
    return Object.assign(Object.create(null), Object.fromEntries(found));
  };
}

// The trace as a tree: regions by their parents, and each event as a leaf of its innermost region.
import { addNew } from "../collections.ts";
import type { OrderTrace, TraceEvent, TraceRegion } from "../order/trace.ts";

export interface RegionNode {
  region: TraceRegion;
  parent?: RegionNode;
  /** By the earliest event below them; regions without events come last. */
  children: TreeNode[];
}

export type TreeNode = RegionNode | TraceEvent;

export function isRegionNode(node: TreeNode): node is RegionNode {
  return "children" in node;
}

export function buildTree({ root, regions, events }: OrderTrace): RegionNode {
  const nodes = new Map<string | undefined, RegionNode>();
  for (const region of regions) nodes.set(region.id, { region, parent: nodes.get(region.parent), children: [] });
  const placed = new Set<string>();
  const place = (id: string) => {
    const node = nodes.get(id)!;
    if (addNew(placed, id)) node.parent?.children.push(node);
  };
  for (const event of events) {
    event.regions.forEach(place);
    nodes.get(event.regions.at(-1))!.children.push(event);
  }
  for (const { id } of regions) place(id);
  return nodes.get(root)!;
}

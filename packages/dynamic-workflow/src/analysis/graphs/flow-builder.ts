// Threads control through the region tree. Each rule takes the open edges that reach a part of the tree, and gives those
// that leave it.
import { compact, nonEmpty } from "../collections.ts";
import type { JumpKind, TraceEvent } from "../order/trace.ts";
import {
  distinctEdges,
  FLOW_ABORT,
  FLOW_ENTRY,
  FLOW_SINK,
  type FlowEdge,
  force,
  JUMP_EDGES,
  type OpenEdge,
  raise,
} from "./flow-edges.ts";
import { isRegionNode, type RegionNode, type TreeNode } from "./region-tree.ts";

export interface FlowNode {
  /** The step's or phase's id, "@" and a count. */
  id: string;
  kind: "issue" | "mark";
  site?: string;
  phase: string;
  /** Of a mark: the phases of the strands that still run when this phase begins. */
  alongside?: string[];
  /** True for nodes in functions that are never called on the main path. */
  detached?: true;
}

/** A `break`, `continue` or the like, whose edges aren't connected to their target yet. */
interface PendingJump {
  kind: JumpKind;
  target: string;
  edges: OpenEdge[];
}

interface Body {
  /** The first nodes of the body. */
  entries: string[];
  exits: OpenEdge[];
  /** The incoming edges, if the body can be passed without reaching a node. */
  passing: OpenEdge[];
}

export class FlowBuilder {
  readonly nodes: FlowNode[] = [];
  /** All edges, including duplicates. */
  readonly edges: FlowEdge[] = [];

  readonly #inPhaseOrder: (phases: Iterable<string>) => string[];
  #jumps: PendingJump[] = [];
  /** The strands that have started and are not joined yet. */
  readonly #parked = new Map<string, { exits: OpenEdge[]; phases: string[] }>();
  readonly #counts = new Map<string, number>();
  #placeholders = 0;

  constructor(root: RegionNode, inPhaseOrder: (phases: Iterable<string>) => string[]) {
    this.#inPhaseOrder = inPhaseOrder;
    const isDetached = (child: TreeNode) => isRegionNode(child) && child.region.detached;
    const main = root.children.filter((child) => !isDetached(child));
    this.#connect(this.#sequence(main, [{ from: FLOW_ENTRY, kind: "next" }]), FLOW_SINK);
    this.#connect(this.#takeJumps(root, "return"), FLOW_SINK);
    this.#connect(this.#takeJumps(root, "throw"), FLOW_ABORT);
    this.#connect(this.#join([...this.#parked.keys()]), FLOW_SINK);

    for (const body of root.children.filter(isDetached)) {
      const before = this.nodes.length;
      this.#build(body, []);
      for (const node of this.nodes.slice(before)) node.detached = true;
      this.#jumps = [];
      this.#parked.clear();
    }
  }

  #sequence(children: TreeNode[], incoming: OpenEdge[]): OpenEdge[] {
    return children.reduce((edges, child) => this.#build(child, edges), incoming);
  }

  #build(node: TreeNode, incoming: OpenEdge[]): OpenEdge[] {
    return distinctEdges(isRegionNode(node) ? this.#region(node, incoming) : this.#event(node, incoming));
  }

  #event(event: TraceEvent, incoming: OpenEdge[]): OpenEdge[] {
    switch (event.at) {
      case "actor":
        return incoming;
      case "settle":
        return [...incoming, ...this.#join(event.joins ?? [])];
      case "jump":
        this.#recordJump(event.kind, event.target, incoming);
        return [];
      case "issue":
        return this.#addNode(event.step, { kind: "issue", site: event.step, phase: event.phase }, incoming);
      case "mark": {
        const running = [...this.#parked].flatMap(([id, { phases }]) => (event.regions.includes(id) ? [] : phases));
        const alongside = nonEmpty(this.#inPhaseOrder(running).filter((phase) => phase !== event.phase));
        return this.#addNode(event.phase, { kind: "mark", phase: event.phase, alongside }, incoming);
      }
    }
  }

  #region(node: RegionNode, incoming: OpenEdge[]): OpenEdge[] {
    if (node.region.strand) return this.#strand(node, incoming);
    switch (node.region.kind) {
      case "choice":
        return this.#choice(node, incoming);
      case "loop":
        return this.#loop(node, incoming);
      case "fanout":
        return this.#fanOut(node, incoming);
      case "try":
        return this.#tryGroup(node, incoming);
      case "call":
        return [
          ...this.#sequence(node.children, incoming),
          ...force(this.#takeJumps(node, "return"), { kind: "next" }),
        ];
      default:
        return this.#sequence(node.children, incoming);
    }
  }

  #choice(node: RegionNode, incoming: OpenEdge[]): OpenEdge[] {
    const { exhaustive, fallthrough } = node.region;
    let current = incoming;
    let exits: OpenEdge[] = [];
    let hasArm = false;
    for (const child of node.children) {
      if (!isRegionNode(child) || child.region.kind !== "branch") {
        current = this.#build(child, current);
        continue;
      }
      hasArm = true;
      const taken = raise(current, { kind: "branch" });
      exits = fallthrough ? this.#build(child, [...taken, ...exits]) : [...exits, ...this.#build(child, taken)];
    }
    const skipping = exhaustive && hasArm ? [] : raise(current, { kind: "branch" });
    return [...exits, ...skipping, ...force(this.#takeJumps(node, "break"), { kind: "branch" })];
  }

  #loop(node: RegionNode, incoming: OpenEdge[]): OpenEdge[] {
    const { recursive, entered } = node.region;
    const { entries, exits, passing } = this.#body(node, incoming);
    const breaks = this.#takeJumps(node, "break");
    const again = [...(recursive ? [] : raise(exits, { kind: "loop" })), ...this.#takeJumps(node, "continue", "recur")];
    for (const entry of entries) this.#connect(again, entry);
    // A loop without a node doesn't show in the graph, and a recursion ends as any call does.
    const leave = (edges: OpenEdge[]) => (recursive || entries.length === 0 ? edges : raise(edges, { kind: "exit" }));
    return [...leave([...exits, ...passing]), ...breaks, ...(entered ? [] : leave(incoming))];
  }

  #fanOut(node: RegionNode, incoming: OpenEdge[]): OpenEdge[] {
    const { entries, exits, passing, returns } = this.#forkedBody(node, incoming);
    const through = [...exits, ...passing];
    return [...(entries.length === 0 ? through : raise(through, { kind: "join" })), ...returns];
  }

  /** The starting path goes on at once. The strand's exits come back where it is joined, or at the end. */
  #strand(node: RegionNode, incoming: OpenEdge[]): OpenEdge[] {
    const before = this.nodes.length;
    const body = this.#forkedBody(node, incoming);
    const starters = new Set(incoming.map(({ from }) => from));
    const ends = [...raise(body.exits, { kind: "join" }), ...body.returns];
    const exits = distinctEdges(ends).filter(({ from }) => !starters.has(from));
    const phases = this.nodes.slice(before).map(({ phase }) => phase);
    if (exits.length + phases.length > 0) this.#parked.set(node.region.id, { exits, phases });
    return incoming;
  }

  #forkedBody(node: RegionNode, incoming: OpenEdge[]): Body & { returns: OpenEdge[] } {
    const body = this.#body(node, raise(incoming, { kind: "fork" }));
    return { ...body, returns: force(this.#takeJumps(node, "return"), { kind: "join", via: "return" }) };
  }

  #tryGroup(node: RegionNode, incoming: OpenEdge[]): OpenEdge[] {
    const part = (kind: string) => node.children.filter(isRegionNode).find(({ region }) => region.kind === kind);
    const [attempt, handler, cleanUp] = [part("attempt")!, part("catch"), part("finally")];
    const earlierJumps = new Set(this.#jumps);
    const before = this.nodes.length;
    let normal = this.#build(attempt, incoming);
    const steps = this.nodes.slice(before).filter(({ kind }) => kind === "issue");
    let raised = [
      ...steps.map(({ id }): OpenEdge => ({ from: id, kind: "may-throw" })),
      ...this.#takeJumps(attempt, "throw"),
    ];
    if (handler) {
      normal = [...normal, ...this.#build(handler, raised)];
      raised = [];
    }
    if (!cleanUp) {
      this.#throwOutward(node, raised);
      return normal;
    }
    // Regions inside have taken their jumps, so what is left leaves the `try`: first through `finally`, then on its way.
    const escaping = this.#jumps.filter((jump) => !earlierJumps.has(jump));
    this.#jumps = this.#jumps.filter((jump) => earlierJumps.has(jump));
    const exits = this.#build(cleanUp, [...normal, ...raised, ...escaping.flatMap(({ edges }) => edges)]);
    for (const { kind, target } of escaping) this.#recordJump(kind, target, exits);
    if (raised.length > 0) this.#throwOutward(node, raise(exits, { kind: "throw" }));
    return normal.length > 0 ? exits : [];
  }

  #throwOutward(from: RegionNode, edges: OpenEdge[]): void {
    if (edges.length === 0) return;
    let outer = from.parent;
    while (outer && outer.region.kind !== "attempt") outer = outer.parent;
    if (outer) this.#recordJump("throw", outer.region.id, edges);
    else this.#connect(edges, FLOW_ABORT);
  }

  /** Builds a body from a placeholder, to learn where it starts, and then puts the incoming edges in its stead. */
  #body(node: RegionNode, incoming: OpenEdge[]): Body {
    const placeholder = `$entry${this.#placeholders++}`;
    const isFromStart = ({ from }: OpenEdge) => from === placeholder;
    const before = this.edges.length;
    const earlierJumps = new Set(this.#jumps);
    const leaving = this.#sequence(node.children, [{ from: placeholder, kind: "next" }]);

    const made = this.edges.splice(before);
    for (const edge of made) {
      if (isFromStart(edge)) this.#connect(raise(incoming, edge), edge.to);
      else this.edges.push(edge);
    }
    for (const jump of this.#jumps) {
      if (earlierJumps.has(jump)) continue;
      jump.edges = jump.edges.flatMap((edge) => (isFromStart(edge) ? force(incoming, edge) : [edge]));
    }
    return {
      entries: [...new Set(made.filter(isFromStart).map(({ to }) => to))],
      exits: leaving.filter((edge) => !isFromStart(edge)),
      passing: leaving.some(isFromStart) ? incoming : [],
    };
  }

  #addNode(name: string, node: Omit<FlowNode, "id">, incoming: OpenEdge[]): OpenEdge[] {
    // An open hole's step and phase have one name, so they count together and their nodes stay apart.
    const count = (this.#counts.get(name) ?? 0) + 1;
    this.#counts.set(name, count);
    const id = `${name}@${count}`;
    this.nodes.push(compact({ id, ...node }));
    this.#connect(incoming, id);
    return [{ from: id, kind: "next" }];
  }

  #connect(edges: OpenEdge[], to: string): void {
    for (const edge of edges) this.edges.push({ ...edge, to });
  }

  #recordJump(kind: JumpKind, target: string, edges: OpenEdge[]): void {
    this.#jumps.push({ kind, target, edges: raise(edges, JUMP_EDGES[kind]) });
  }

  #takeJumps({ region }: RegionNode, ...kinds: JumpKind[]): OpenEdge[] {
    const isTaken = ({ target, kind }: PendingJump) => target === region.id && kinds.includes(kind);
    const taken = this.#jumps.filter(isTaken);
    this.#jumps = this.#jumps.filter((jump) => !isTaken(jump));
    return taken.flatMap(({ edges }) => edges);
  }

  #join(strands: string[]): OpenEdge[] {
    const exits = strands.flatMap((region) => this.#parked.get(region)?.exits ?? []);
    for (const region of strands) this.#parked.delete(region);
    return exits;
  }
}

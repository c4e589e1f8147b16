// A site is a place in the script's text that the engine journals, replays and shows by its id. Ids are written into
// journals, so they depend on nothing but the text.
import type ts from "typescript-api";
import type { ScriptLoc } from "../compiler/compiled-workflow.ts";
import type { ArtifactOp, WorldReadOp } from "../facade/registry.ts";
import type { CallbackSemantics } from "./callbacks.ts";
import type { LabelPattern } from "./sites-labels.ts";
import type { FunctionLiteral } from "./syntax.ts";

/** Each list is in the order of discovery. */
export interface SiteTable {
  asks: AskSite[];
  actors: ActorSite[];
  reports: ReportSite[];
  artifacts: ArtifactSite[];
  worldReads: WorldReadSite[];
  joins: JoinSite[];
  holes: HoleSite[];
  phases: PhaseMarker[];
  iterations: IterationCandidate[];
}

export interface Site {
  id: string;
  call: ts.CallExpression;
  /** Of the member's name when a member is called, otherwise of the call. */
  loc: ScriptLoc;
  /** From one counter for all sites and iteration candidates. */
  order: number;
}

export interface AskSite extends Site {
  receiver: ts.Expression;
  instructions?: ts.Expression;
  label: string;
  labelPattern?: LabelPattern;
}

export interface ActorSite extends Site {
  name?: string;
  namePattern?: LabelPattern;
}

interface NamesArtifact {
  artifactIdExpr?: ts.Expression;
  /** Its text, when it is a literal. */
  artifactId?: string;
}

export interface ReportSite extends Site, NamesArtifact {
  item?: ts.Expression;
}

export interface ArtifactSite extends Site, NamesArtifact {
  op: ArtifactOp;
}

export interface WorldReadSite extends Site {
  op: WorldReadOp;
  args: readonly ts.Expression[];
  label: string;
}

/** `Promise.all` or `Promise.allSettled`. */
export interface JoinSite extends Site {
  arg?: ts.Expression;
  label: string;
}

export interface HoleSite extends Site {
  /** As written, when it is a literal. */
  name?: string;
  nameExpr?: ts.Expression;
  body?: FunctionLiteral;
  prompt?: ts.Expression;
  typeArg?: ts.TypeNode;
  typeText?: string;
  /** Its value is what the workflow returns. */
  tail: boolean;
  /** The id of the innermost hole whose body holds this one. */
  fill?: string;
}

export interface PhaseMarker {
  call: ts.CallExpression;
  name?: string;
  nameExpr?: ts.Expression;
  loc: ScriptLoc;
}

/** Code that runs once for each element. The data flow decides whether it is a fan-out. */
export type IterationCandidate = ArrayMethodCandidate | ForOfCandidate;

interface Candidate {
  order: number;
  loc: ScriptLoc;
  iterated: ts.Expression;
  /** For a callback that is no function literal, the callback's expression: nothing lies inside it. */
  body: ts.Node;
}

export interface ArrayMethodCandidate extends Candidate {
  form: "array-method";
  call: ts.CallExpression;
  /** One of these two is there. */
  callback?: FunctionLiteral;
  callbackExpr?: ts.Expression;
  method: string;
  semantics: CallbackSemantics;
}

export interface ForOfCandidate extends Candidate {
  form: "for-of";
  statement: ts.ForOfStatement;
}

/** The sites whose calls the engine records. Joins stay ordinary code. */
export function hostedSites(table: SiteTable): Site[] {
  return [...table.actors, ...table.artifacts, ...table.asks, ...table.holes, ...table.reports, ...table.worldReads];
}

/** A candidate's name until the fan-outs are known and numbered. */
export function provisionalFanoutId(order: number): string {
  return `fan-out@${order}`;
}

export function isActorSite(id: string): boolean {
  return /(^|\/)actor#/.test(id);
}

/** The sites of a table by their calls, for those who walk the script. */
export class SiteIndex {
  readonly asks: Map<ts.Node, AskSite>;
  readonly actors: Map<ts.Node, ActorSite>;
  readonly worldReads: Map<ts.Node, WorldReadSite>;
  readonly joins: Map<ts.Node, JoinSite>;
  readonly holes: Map<ts.Node, HoleSite>;
  readonly markers: Map<ts.Node, PhaseMarker>;
  readonly arrayMethods: Map<ts.Node, ArrayMethodCandidate>;
  readonly forOfs: Map<ts.Node, ForOfCandidate>;
  /** The function literals of `arrayMethods`. They are evaluated where they stand, and count as no function. */
  readonly inlineCallbacks: Set<ts.Node>;

  constructor(table: SiteTable) {
    const byCall = <Entry extends { call: ts.Node }>(list: Entry[]) =>
      new Map(list.map((entry) => [entry.call, entry]));
    const arrayMethods = table.iterations.filter((candidate) => candidate.form === "array-method");
    const forOfs = table.iterations.filter((candidate) => candidate.form === "for-of");
    this.asks = byCall(table.asks);
    this.actors = byCall(table.actors);
    this.worldReads = byCall(table.worldReads);
    this.joins = byCall(table.joins);
    this.holes = byCall(table.holes);
    this.markers = byCall(table.phases);
    this.arrayMethods = byCall(arrayMethods);
    this.forOfs = new Map(forOfs.map((candidate) => [candidate.statement, candidate]));
    this.inlineCallbacks = new Set(arrayMethods.flatMap((candidate) => candidate.callback ?? []));
  }
}

// Everything that the passes over a script accumulate. There is one value for each variable in the whole script and one
// summary for all calls of a function; nothing is ever removed.
import ts from "typescript-api";
import { findWorkflowBody, type WorkflowProgram } from "../../compiler/program.ts";
import { addNew, addTo, getOrCreate } from "../collections.ts";
import { SiteIndex, type SiteTable } from "../site-table.ts";
import { isFunctionLike, propertyNameText, walk } from "../syntax.ts";
import { type AbstractValue, emptyValue, mergeInto, type ScriptFunction } from "./values.ts";

/** How a function runs at a call: it is what is called, or it is passed and the callee calls it. */
export type ApplicationKind = "callee" | "argument";
export type Applications = Map<ts.Node, Map<ScriptFunction, ApplicationKind>>;

export interface RegisteredFunction {
  id: number;
  node: ScriptFunction;
  parameters: ts.ParameterDeclaration[];
  /** The returned value. It contains placeholders for the arguments. */
  summary: AbstractValue;
  /** For each parameter, the values that any call passes. */
  actuals: Map<number, AbstractValue>;
  /** The arguments with which the function calls its callbacks. */
  callbackActuals: AbstractValue;
}

/** Code whose reaching of the facade is tracked. */
export type Region = "top" | `fn@${number}` | `cand@${number}`;

export class TaintState {
  readonly workflow: WorkflowProgram;
  readonly table: SiteTable;
  readonly sites: SiteIndex;
  readonly body: ts.Block;
  /** True if something new was found in this pass. */
  changed = false;

  /** All functions of the script. The index is the function's id. */
  readonly functions: RegisteredFunction[] = [];
  readonly settersByProp = new Map<string, Set<RegisteredFunction>>();
  /** One value stands for all instances of a class, for its static side and for `this`. */
  readonly classInstances = new Map<ts.ClassLikeDeclaration, AbstractValue>();

  readonly env = new Map<ts.Symbol, AbstractValue>();
  readonly applications: Applications = new Map();
  /** The iteration candidates that have become fan-outs. */
  readonly promotedOrders = new Set<number>();

  // The values that reach each site, by the site's id.
  readonly askInstr = new Map<string, AbstractValue>();
  readonly askRecv = new Map<string, AbstractValue>();
  readonly worldRead = new Map<string, AbstractValue>();
  readonly holePrompt = new Map<string, AbstractValue>();
  readonly fanoutInVal = new Map<string, AbstractValue>();
  /** An argument that is no array literal has no port. */
  readonly joinInByPort = new Map<string, Map<number | undefined, AbstractValue>>();
  // By position in the text.
  readonly awaitVal = new Map<number, AbstractValue>();
  readonly guardVal = new Map<number, AbstractValue>();
  readonly returnVal = emptyValue();
  readonly thrownVal = emptyValue();

  readonly #registered = new Map<ts.Node, RegisteredFunction>();
  /** The values of literals, joins, conditional expressions and the accumulators of `reduce`. */
  readonly #nodePlaces = new Map<ts.Node, AbstractValue>();
  readonly #calledFrom = new Map<Region, Set<Region>>();
  readonly #reachFacade = new Set<Region>();

  constructor(workflow: WorkflowProgram, table: SiteTable) {
    this.workflow = workflow;
    this.table = table;
    this.sites = new SiteIndex(table);
    this.body = findWorkflowBody(workflow.scriptFile);
    walk(this.body, (node) => {
      if (ts.isClassLike(node)) this.classInstances.set(node, emptyValue());
      else if (isFunctionLike(node) && !this.sites.inlineCallbacks.has(node)) this.#register(node);
    });
  }

  #register(node: ScriptFunction): void {
    const fn: RegisteredFunction = {
      id: this.functions.length,
      node,
      // A parameter named `this` only declares a type.
      parameters: node.parameters.filter(({ name }) => name.getText() !== "this"),
      summary: emptyValue(),
      actuals: new Map(),
      callbackActuals: emptyValue(),
    };
    this.functions.push(fn);
    this.#registered.set(node, fn);
    const property = ts.isSetAccessor(node) ? propertyNameText(node.name) : undefined;
    if (property !== undefined) addTo(this.settersByProp, property, fn);
  }

  functionOf(node: ts.Node): RegisteredFunction | undefined {
    return this.#registered.get(node);
  }

  functionsIn(value: AbstractValue): RegisteredFunction[] {
    return [...value.fns].flatMap((node) => this.#registered.get(node) ?? []);
  }

  /** The symbol that a name declares or reads, when it is the script's own: `undefined` is nobody's variable. */
  variableOf(name: ts.Node): ts.Symbol | undefined {
    const { checker, scriptFile } = this.workflow;
    const { parent } = name;
    let symbol: ts.Symbol | undefined;
    // At these two names the checker would give the property of the same name.
    if (ts.isShorthandPropertyAssignment(parent) && parent.name === name) {
      symbol = checker.getShorthandAssignmentValueSymbol(parent);
    } else if (ts.isParameterPropertyDeclaration(parent, parent.parent) && parent.name === name) {
      [symbol] = checker.getSymbolsOfParameterPropertyDeclaration(parent, parent.name.text);
    } else symbol = checker.getSymbolAtLocation(name);
    return symbol?.declarations?.[0]?.getSourceFile() === scriptFile ? symbol : undefined;
  }

  noteGrowth(grew: boolean): void {
    this.changed ||= grew;
  }

  /** Merges into a place. Never call it for a copy: that grows in every pass, and the passes would not end. */
  grow(place: AbstractValue, value: AbstractValue): void {
    this.noteGrowth(mergeInto(place, value));
  }

  mergeSink<Key>(sink: Map<Key, AbstractValue>, key: Key, value: AbstractValue): void {
    this.grow(getOrCreate(sink, key, emptyValue), value);
  }

  /** The first value becomes the variable's slot itself, so a variable that is bound to a place is an alias of it. */
  bindName(name: ts.Identifier, value: AbstractValue): void {
    const symbol = this.variableOf(name);
    if (symbol) this.#adoptOrGrow(this.env, symbol, value);
  }

  envSlot(name: ts.Identifier): AbstractValue | undefined {
    const symbol = this.variableOf(name);
    return symbol && getOrCreate(this.env, symbol, emptyValue);
  }

  placeOf(node: ts.Node): AbstractValue {
    return getOrCreate(this.#nodePlaces, node, emptyValue);
  }

  /** The first value of a literal becomes its place, with the places that its fields share. */
  literalPlaceOf(node: ts.Node, fresh: AbstractValue): AbstractValue {
    return this.#adoptOrGrow(this.#nodePlaces, node, fresh);
  }

  #adoptOrGrow<Key>(places: Map<Key, AbstractValue>, key: Key, value: AbstractValue): AbstractValue {
    this.noteGrowth(!places.has(key));
    const place = getOrCreate(places, key, () => value);
    this.grow(place, value);
    return place;
  }

  recordApplication(site: ts.Node, fn: ScriptFunction, kind: ApplicationKind): void {
    const applied = getOrCreate(this.applications, site, () => new Map());
    if (applied.get(fn) !== "callee") applied.set(fn, kind);
  }

  markCalled(regionStack: Region[], fn: RegisteredFunction): void {
    for (const region of regionStack) addTo(this.#calledFrom, `fn@${fn.id}`, region);
  }

  markFacade(regionStack: Region[]): void {
    for (const region of regionStack) this.#reachFacade.add(region);
  }

  /** An iteration is a fan-out when its body reaches the facade, itself or through the functions that it calls. */
  promoteFanOuts(): void {
    // The loop also visits what it adds.
    for (const region of this.#reachFacade) {
      for (const caller of this.#calledFrom.get(region) ?? []) this.#reachFacade.add(caller);
    }
    for (const { order } of this.table.iterations) {
      if (this.#reachFacade.has(`cand@${order}`)) this.noteGrowth(addNew(this.promotedOrders, order));
    }
  }
}

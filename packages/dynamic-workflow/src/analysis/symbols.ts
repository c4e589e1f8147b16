// Whose a name is: the facade's, the standard library's or the script's own.
import ts from "typescript-api";
import type { WorkflowProgram } from "../compiler/program.ts";
import { topLevelName } from "../facade/symbols.ts";

/** The node's symbol, followed through an alias. */
export function resolveSymbol(node: ts.Node, checker: ts.TypeChecker): ts.Symbol | undefined {
  const symbol = checker.getSymbolAtLocation(node);
  return symbol && symbol.flags & ts.SymbolFlags.Alias ? checker.getAliasedSymbol(symbol) : symbol;
}

/** Whether this is the plain name of that top-level declaration of the facade. */
export function isFacadeName(node: ts.Node, name: string, checker: ts.TypeChecker): boolean {
  return (
    ts.isIdentifier(node) && node.text === name && topLevelName(resolveSymbol(node, checker), [name]) !== undefined
  );
}

export function isActorCall(node: ts.Node, checker: ts.TypeChecker): node is ts.CallExpression {
  return ts.isCallExpression(node) && isFacadeName(node.expression, "agent", checker);
}

/** Whether this is the library's global of that name, and not the script's own `Promise` or `Array`. */
export function isGlobalLibValue(node: ts.Node, name: string, workflow: WorkflowProgram): boolean {
  const symbol = resolveSymbol(node, workflow.checker);
  return symbol?.name === name && (symbol.declarations ?? []).some((found) => isLibDeclaration(found, workflow));
}

export function isScriptDeclared(name: ts.Node, workflow: WorkflowProgram): boolean {
  return declarationsOf(name, workflow).some((found) => found.getSourceFile() === workflow.scriptFile);
}

/** A member that is declared, but nowhere in the script. */
export function isForeignMember(name: ts.Node, workflow: WorkflowProgram): boolean {
  return declarationsOf(name, workflow).length > 0 && !isScriptDeclared(name, workflow);
}

/** Returns the type arguments of a generic reference, such as `Agent[]`. Other types have none. */
export function typeArguments(type: ts.Type, checker: ts.TypeChecker): readonly ts.Type[] {
  const isReference =
    type.flags & ts.TypeFlags.Object && (type as ts.ObjectType).objectFlags & ts.ObjectFlags.Reference;
  return isReference ? checker.getTypeArguments(type as ts.TypeReference) : [];
}

export function unionMembers(type: ts.Type): readonly ts.Type[] {
  return type.isUnion() ? type.types : [type];
}

function declarationsOf(name: ts.Node, workflow: WorkflowProgram): ts.Declaration[] {
  return resolveSymbol(name, workflow.checker)?.declarations ?? [];
}

function isLibDeclaration(declaration: ts.Declaration, { program }: WorkflowProgram): boolean {
  const file = declaration.getSourceFile();
  return program.isSourceFileDefaultLibrary(file) || /^lib\..+\.d\.ts$/.test(file.fileName);
}

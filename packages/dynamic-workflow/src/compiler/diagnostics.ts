// The type checker's findings, as lines and columns of the script that the author wrote.
import ts from "typescript-api";
import type { CompileDiagnostic } from "./compiled-workflow.ts";
import { findWorkflowBody, type WorkflowProgram } from "./program.ts";

const MISPLACED_MODIFIER_CODE = 1184;
/** The checker's own words for it. */
const STRAY_BRACE = { code: 1128, message: "Declaration or statement expected." };

/** "Modifiers cannot appear here" says nothing to an author who doesn't know of the wrapper. */
const AMBIENT_MODIFIER_MESSAGES = new Map([
  [
    "declare",
    "The `declare` modifier is not allowed in a workflow script: the script is compiled inside a function body, where ambient declarations are illegal. Remove `declare` and write a plain declaration (e.g. `interface Foo { ... }`).",
  ],
  [
    "export",
    "`export` is not allowed in a workflow script: the script is compiled inside a function body. Remove `export` — the workflow's output is its final `return` value.",
  ],
]);

const IMPORT_CODE = 1232;
const IMPORT_MESSAGE =
  "`import` is not allowed in a workflow script: it has no modules. Let a step do what needs one, with its own tools.";

/** For what other programs have, such as "console", the checker proposes to install types or to change its settings. */
const PROPOSED_SETTINGS = / Do you need to .*/s;
const ABSENT_NAME_HINT = " A workflow script has no such object. Let a step do what needs it, with its own tools.";

/** An ask is no promise, which the checker explains with the names of types that the author doesn't know. */
const PASSED_ASK = /^Argument of type 'Node<.* 'Promise<.*/s;
const PASSED_ASK_MESSAGE =
  "An `ask` can't be passed on as a promise. Pass a function that awaits it: `async () => await role.ask<T>(...)`.";

export function collectDiagnostics(workflow: WorkflowProgram): CompileDiagnostic[] {
  const { program } = workflow;
  const found = [...program.getSyntacticDiagnostics(), ...program.getSemanticDiagnostics()];
  return found.length > 0 ? found.map((diagnostic) => toCompileDiagnostic(diagnostic, workflow)) : strayBrace(workflow);
}

/** A "}" too many and a later "{" suit the checker, but close the wrapper early: the rest would silently never run. */
function strayBrace({ scriptFile, toScriptLoc }: WorkflowProgram): CompileDiagnostic[] {
  // The wrapper and its empty export.
  if (scriptFile.statements.length === 2) return [];
  return [{ ...STRAY_BRACE, ...toScriptLoc(findWorkflowBody(scriptFile).end - 1) }];
}

/** A finding of one of our own rules, at the start of a node. */
export function diagnosticAt(
  workflow: WorkflowProgram,
  node: ts.Node,
  code: number,
  message: string,
): CompileDiagnostic {
  return { code, ...workflow.locOf(node), message };
}

function toCompileDiagnostic(diagnostic: ts.Diagnostic, workflow: WorkflowProgram): CompileDiagnostic {
  const { code, file, start, length = 0 } = diagnostic;
  const text = ts.flattenDiagnosticMessageText(diagnostic.messageText, "\n");
  const message =
    code === IMPORT_CODE
      ? IMPORT_MESSAGE
      : text.replace(PROPOSED_SETTINGS, ABSENT_NAME_HINT).replace(PASSED_ASK, PASSED_ASK_MESSAGE);
  if (!file || start === undefined) return { code, line: 1, column: 1, message };
  if (file !== workflow.scriptFile) {
    const { line, character } = file.getLineAndCharacterOfPosition(start);
    return { code, line: line + 1, column: character + 1, message };
  }
  const modifier = code === MISPLACED_MODIFIER_CODE ? file.text.slice(start, start + length) : "";
  return { code, ...workflow.toScriptLoc(start), message: AMBIENT_MODIFIER_MESSAGES.get(modifier) ?? message };
}

// Turns a checked script into the plain code that the sandbox runs: the body of an async function of `__host`.
import ts from "typescript-api";
import { collectFacadeMisuse } from "../analysis/checks/facade-misuse.ts";
import { collectHoleDiagnostics } from "../analysis/checks/hole-sites.ts";
import { hostedSites, type SiteTable } from "../analysis/site-table.ts";
import { collectSites } from "../analysis/sites.ts";
import { literalText, walk } from "../analysis/syntax.ts";
import type { CompileDiagnostic } from "../compiler/compiled-workflow.ts";
import { collectDiagnostics } from "../compiler/diagnostics.ts";
import {
  createWorkflowProgram,
  WORKFLOW_FUNCTION_NAME,
  type WorkflowProgram,
  workflowBody,
} from "../compiler/program.ts";
import { HOST_BINDING, hostCallTransformer } from "./host-calls.ts";

const TRANSPILE_OPTIONS: ts.CompilerOptions = {
  isolatedModules: false,
  module: ts.ModuleKind.ESNext,
  newLine: ts.NewLineKind.LineFeed,
  removeComments: false,
  target: ts.ScriptTarget.ES2022,
};

export interface LoweredWorkflow {
  code: string;
  /** By site id: the function of each hole that is written with a body, as plain code. */
  holeBodies: Record<string, string>;
  /** Of all sites that the engine records, in the order of their discovery. */
  siteIds: string[];
}

export type LoweringResult =
  | { ok: false; diagnostics: CompileDiagnostic[] }
  | { ok: true; diagnostics: CompileDiagnostic[]; lowered: LoweredWorkflow };

/** For a caller that has only the text. It runs just the checks without which the ids would be wrong. */
export function lowerWorkflowScript(scriptText: string): LoweringResult {
  const workflow = createWorkflowProgram(scriptText);
  const typeErrors = collectDiagnostics(workflow);
  if (typeErrors.length > 0) return { ok: false, diagnostics: typeErrors };
  const table = collectSites(workflow);
  const diagnostics = [...collectFacadeMisuse(workflow, table), ...collectHoleDiagnostics(workflow, table)];
  if (diagnostics.length > 0) return { ok: false, diagnostics };
  return { ok: true, diagnostics, lowered: lowerWorkflow(workflow, table) };
}

export function lowerWorkflow(workflow: WorkflowProgram, table: SiteTable): LoweredWorkflow {
  // The types are erased with the wrapper in place. In bare statements `await` would be read as a name, and
  // `await [...xs]` would silently become something else.
  const { outputText } = ts.transpileModule(printWithHostCalls(workflow, table), {
    compilerOptions: TRANSPILE_OPTIONS,
  });
  const erased = ts.createSourceFile("lowered.js", outputText, ts.ScriptTarget.ES2022, true);
  const body = workflowBody(erased);
  if (!body) throw new Error(`lowering: ${WORKFLOW_FUNCTION_NAME} not found in transformed source`);
  // Syntax that ES2022 lacks, such as a decorator, brings helper functions, which stand above the wrapper.
  const helpers = outputText.slice(0, body.parent.getStart());
  const statements = outputText.slice(body.getStart() + 1, body.end - 1).replace(/^\n/, "");
  return {
    // The script was checked as strict code.
    code: `"use strict";\n${helpers}${statements}`,
    holeBodies: readHoleBodies(body),
    siteIds: hostedSites(table)
      .sort((a, b) => a.order - b.order)
      .map((site) => site.id),
  };
}

function printWithHostCalls({ scriptFile, checker }: WorkflowProgram, table: SiteTable): string {
  const result = ts.transform(scriptFile, [hostCallTransformer(table, checker)]);
  try {
    const [transformed] = result.transformed;
    if (!transformed) throw new Error("lowering: transform produced no source file");
    return ts.createPrinter({ newLine: ts.NewLineKind.LineFeed, removeComments: false }).printFile(transformed);
  } finally {
    result.dispose();
  }
}

function readHoleBodies(erasedBody: ts.Block): Record<string, string> {
  const bodies: Record<string, string> = {};
  walk(erasedBody, (node) => {
    if (!ts.isCallExpression(node) || node.arguments.length !== 5) return;
    const id = literalText(node.arguments[0]);
    if (id && node.expression.getText() === `${HOST_BINDING}.hole`) bodies[id] = `(${node.arguments[4]!.getText()})`;
  });
  return bodies;
}

// The whole compile, from a script's text to what a run needs. It throws the one message that the author is shown.
import { analyzeWorkflowScript } from "../analysis/analyze.ts";
import { collectSites } from "../analysis/sites.ts";
import { lowerWorkflow } from "../lowering/lower.ts";
import { buildAskSpecs, synthesizeAskSchemas } from "../schema/ask-schemas.ts";
import type { CompiledWorkflow } from "./compiled-workflow.ts";
import { buildPreview, collectSitePhases } from "./preview.ts";
import { createWorkflowProgram } from "./program.ts";

const DIRECT_ACCESS_REFUSAL = "文件与命令操作请通过专员工具执行；当前不支持脚本直接访问文件、动态补写或独立看板。";
const UNTYPED_ASK_REFUSAL = "每个步骤须使用 ask<T> 声明结构化交付类型，确保后续步骤拿到可核验的结果。";

export function compileWorkflowSource(script: string, isKnown?: boolean): CompiledWorkflow {
  const analysis = analyzeWorkflowScript(script, isKnown);
  if (!analysis.ok)
    throw new Error(analysis.diagnostics.map(({ line, message }) => `第${line}行：${message}`).join("\n"));

  // A program of its own, so that the order of a schema's members doesn't depend on what the analysis asked the checker.
  // Only site ids pass between the two.
  const workflow = createWorkflowProgram(script);
  const table = collectSites(workflow);
  const { diagnostics, schemas } = synthesizeAskSchemas(workflow, table);
  if (diagnostics.length > 0) throw new Error(diagnostics.map(({ message }) => message).join("\n"));
  if (table.worldReads.length + table.holes.length + table.artifacts.length > 0) throw new Error(DIRECT_ACCESS_REFUSAL);
  const askSpecs = buildAskSpecs(table, schemas);
  if ([...askSpecs.values()].some((spec) => !spec.typed)) throw new Error(UNTYPED_ASK_REFUSAL);

  const preview = buildPreview(analysis);
  return {
    preview,
    models: analysis.modelReferences,
    lowered: lowerWorkflow(workflow, table).code,
    askSpecs,
    sitePhases: collectSitePhases(analysis.core),
    phases: preview.phases,
  };
}

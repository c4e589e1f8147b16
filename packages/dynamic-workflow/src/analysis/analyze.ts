// Checks a script. Each stage runs only when those before it found nothing.
import type { CompileDiagnostic, ModelReference } from "../compiler/compiled-workflow.ts";
import { collectDiagnostics } from "../compiler/diagnostics.ts";
import { createWorkflowProgram } from "../compiler/program.ts";
import { collectActorModels } from "./checks/actor-models.ts";
import { collectDuplicateActorNames } from "./checks/actor-names.ts";
import { collectArtifactDeclarations } from "./checks/artifacts.ts";
import { collectFacadeMisuse } from "./checks/facade-misuse.ts";
import { collectHoleDiagnostics } from "./checks/hole-sites.ts";
import { collectPhaseMarkerDiagnostics } from "./checks/phase-markers.ts";
import { collectWorldRunCommands } from "./checks/world-run.ts";
import { collectSites } from "./sites.ts";

export function analyzeWorkflowScript(scriptText: string): {
  ok: boolean;
  diagnostics: CompileDiagnostic[];
  models: ModelReference[];
} {
  const workflow = createWorkflowProgram(scriptText);
  const typeErrors = collectDiagnostics(workflow);
  if (typeErrors.length > 0) return { ok: false, diagnostics: typeErrors, models: [] };
  const table = collectSites(workflow);
  const misuse = collectFacadeMisuse(workflow, table);
  if (misuse.length > 0) return { ok: false, diagnostics: misuse, models: [] };
  const models = collectActorModels(workflow, table);
  const diagnostics = [
    ...collectWorldRunCommands(workflow, table),
    ...collectArtifactDeclarations(workflow, table).diagnostics,
    ...models.diagnostics,
    ...collectPhaseMarkerDiagnostics(workflow, table),
    ...collectHoleDiagnostics(workflow, table),
    ...collectDuplicateActorNames(table),
  ];
  return { ok: diagnostics.length === 0, diagnostics, models: models.references };
}

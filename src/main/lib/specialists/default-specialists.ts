// Adds two specialists to every account. Each is added only once, so that people can delete it.
import { hash } from "node:crypto";
import { dirname, join } from "node:path";
import type { AgentPersona } from "@velmora/shared/types/specialist.ts";
import { isSkillLibraryMigrated } from "../skills/library-state.ts";
import { getAgentPersonasPath } from "../storage/config-paths.ts";
import { readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { listAgentPersonas, updateAgentPersona } from "./specialist-store.ts";

const PRIVATE = 0o600;
const PPT_MAKER = "ppt-maker";

const DEFAULTS = [
  { templateId: PPT_MAKER, marker: "default-ppt-agent.json" },
  { templateId: "study-tutor", marker: "default-study-agent.json" },
];

/**
 * Earlier versions of the PPT maker. If a specialist is the same as one of them, the person hasn't changed it, and it
 * can be updated.
 */
export const RELEASED_PPT_TEMPLATES: readonly { instructionsSha256: string; skills: readonly string[] }[] = [
  {
    instructionsSha256: "e478b3eac9c9c58f41b6a66c9370264566a3f20af31a28f0098545ef5bfe8598",
    skills: ["pptx", "tessivo-ppt-skill"],
  },
  {
    instructionsSha256: "df83cb7e15f69f66bfea37fce6d4254d0a2983b6bcf5c35f7e977e8ff8a21420",
    skills: ["ppt-studio", "pptx", "pdf", "docx", "xlsx"],
  },
];

/** If this fails, the next start tries again. */
export async function seedDefaultPersonalAgents(): Promise<void> {
  if (!isSkillLibraryMigrated()) return;
  const outdated = listAgentPersonas().filter(isEarlierPptMaker);
  const missing = DEFAULTS.filter(({ marker }) => !isMarked(marker));
  // Nearly every start returns here, without loading the catalogue.
  if (outdated.length + missing.length === 0) return;
  const { MARKET_CATALOG } = await import("./market-catalog.ts");
  const { addMarketAgents, findTemplate } = await import("./market-service.ts");

  const { description, instructions, skills, version } = findTemplate(MARKET_CATALOG, PPT_MAKER);
  for (const { id } of outdated) {
    const source = { type: "market", templateId: PPT_MAKER, templateVersion: version } as const;
    updateAgentPersona(id, { description, instructions, skills }, source);
  }
  for (const { templateId, marker } of missing) {
    addMarketAgents([templateId]);
    writeJsonFileAtomic(markerPath(marker), { configured: true }, { mode: PRIVATE });
  }
}

function isEarlierPptMaker({ source, instructions, skills }: AgentPersona): boolean {
  if (source.type !== "market" || source.templateId !== PPT_MAKER) return false;
  const digest = hash("sha256", instructions);
  return RELEASED_PPT_TEMPLATES.some(
    (released) => released.instructionsSha256 === digest && JSON.stringify(released.skills) === JSON.stringify(skills),
  );
}

const markerPath = (marker: string) => join(dirname(getAgentPersonasPath()), marker);

function isMarked(marker: string): boolean {
  return readJsonFileSafe<{ configured?: unknown }>(markerPath(marker), { mode: PRIVATE })?.configured === true;
}

import { expect, test } from "vitest";
import { diffCapabilities } from "./capability-diff.ts";

test("servers come before skills, and additions and switches before removals", () => {
  const server = (name: string, enabled: boolean) => ({ name, enabled });
  const skill = (slug: string, name: string, enabled = true) => ({ slug, name, enabled });
  const before = {
    mcpServers: [server("gone", true), server("mail", true), server("same", true)],
    skills: [skill("pdf", "PDF"), skill("old", "Moved"), skill("doc", "Doc", false)],
  };
  const after = {
    mcpServers: [server("same", true), server("mail", false)],
    skills: [skill("pdf", "PDF files"), skill("new", "Moved too"), skill("doc", "Doc")],
  };
  expect(diffCapabilities(before, after).map(({ type, name }) => `${type} ${name}`)).toEqual([
    "mcp_disabled mail",
    "mcp_removed gone",
    "skill_added Moved too",
    "skill_enabled Doc",
    "skill_removed Moved",
  ]);
  expect(diffCapabilities(after, after)).toEqual([]);
});

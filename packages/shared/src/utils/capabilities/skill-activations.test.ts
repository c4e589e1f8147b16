import { expect, test } from "vitest";
import type { SDKMessage } from "../../types/agent-message.ts";
import {
  collectSkillActivations,
  getReadPath,
  getSkillSlugFromEntryPath,
  mergeSkillActivations,
  normalizeActivation,
} from "./skill-activations.ts";

const pdf = { slug: "pdf", name: "pdf", sources: ["read"] };
const inWorkspace = { workspaceSlug: "home", workspaceSkillPath: "pdf/SKILL.md" };

test.each<[string, unknown, unknown]>([
  [
    "a tidy record",
    { slug: " pdf ", name: " ", sources: ["read", "explicit", "read", "x"] },
    { ...pdf, sources: ["explicit", "read"] },
  ],
  ["unknown sources count as read", { slug: "pdf", sources: ["x"] }, pdf],
  [
    "a workspace with backslashes",
    { ...pdf, ...inWorkspace, workspaceSkillPath: "pdf\\SKILL.md" },
    { ...pdf, ...inWorkspace },
  ],
  ["another skill's path", { ...pdf, ...inWorkspace, workspaceSkillPath: "doc/SKILL.md" }, pdf],
  ["a workspace that leads elsewhere", { ...pdf, ...inWorkspace, workspaceSlug: ".." }, pdf],
  ["no slug", { name: "pdf" }, undefined],
  ["no record", null, undefined],
])("stored activation: %s", (_, stored, expected) => {
  expect(normalizeActivation(stored)).toEqual(expected);
});

test.each([
  ["/home/a/skills/pdf/SKILL.md", "pdf"],
  ["C:\\a\\Skills\\Pdf\\skill.md", "Pdf"],
  ["skills/pdf/SKILL.md", "pdf"],
  ["/a/skills/group/pdf/SKILL.md", undefined],
  ["/a/skills/SKILL.md", undefined],
  ["/a/myskills/pdf/SKILL.md", undefined],
  ["/a/skills/pdf/SKILL.md.bak", undefined],
])("the skill of %s is %s", (path, slug) => {
  expect(getSkillSlugFromEntryPath(path)).toBe(slug);
});

test("a later activation only adds what is missing in the first one", () => {
  const full = { slug: "pdf", name: "PDF", filePath: "/a", ...inWorkspace, sources: ["explicit"] };
  expect(mergeSkillActivations([pdf], [{ slug: "doc" }, full], [{ ...full, name: "Other", filePath: "/b" }])).toEqual([
    { ...full, sources: ["explicit", "read"] },
    { slug: "doc", name: "doc", sources: ["read"] },
  ]);
});

test("if a read call has several paths, the first one counts", () => {
  expect(
    [
      { filePath: "a", path: "b" },
      { file_path: null, path: "b" },
      { file_path: 1, path: "b" },
    ].map(getReadPath),
  ).toEqual(["a", "b", undefined]);
});

test("a turn's skills are those it asked for and those it read with success", () => {
  const read = (id: string, path: string) =>
    ({
      type: "assistant",
      message: { content: [{ type: "tool_use", id, name: "Read", input: { file_path: path } }] },
    }) as unknown as SDKMessage;
  const result = (id: string, is_error: boolean) =>
    ({
      type: "user",
      message: { content: [{ type: "tool_result", tool_use_id: id, content: "", is_error }] },
    }) as unknown as SDKMessage;
  const asked = {
    type: "user",
    message: { content: "hi" },
    skill_activations: [{ slug: "asked", sources: ["explicit"] }],
  } as unknown as SDKMessage;
  const ended = { type: "result", skill_activations: [{ slug: "ended" }] } as unknown as SDKMessage;
  const reads = [
    read("1", "/w/skills/pdf/SKILL.md"),
    read("2", "/w/skills/failed/SKILL.md"),
    read("3", "/w/skills/open/SKILL.md"),
    result("1", false),
    result("2", true),
    result("2", false),
  ];
  const slugs = (messages: SDKMessage[]) => collectSkillActivations(messages).map((activation) => activation.slug);
  expect(slugs([asked, ...reads, ended])).toEqual(["asked", "pdf"]);
  expect(slugs([...reads, ended])).toEqual(["ended", "pdf"]);

  const options = { workspaceSlug: "home", workspaceSkillsRoot: "/w/skills/" };
  expect(collectSkillActivations(reads, options)).toEqual([
    { ...pdf, filePath: "/w/skills/pdf/SKILL.md", ...inWorkspace },
  ]);
  expect(collectSkillActivations(reads, { workspaceSlug: "home" })[0]).not.toHaveProperty("workspaceSlug");
});

import { expect, test } from "vitest";
import { describeSpecialistCapabilities, listSkillChoices } from "./specialist-skills.ts";

const library = [
  { slug: "a", name: "甲", enabled: true },
  { slug: "b", name: "乙", enabled: false },
  { slug: "c", name: "丙", enabled: false },
];

test("disabled and missing skills are only listed while they are selected", () => {
  const labels = listSkillChoices(library, ["gone", "b"]).map(({ label }) => label);
  expect(labels).toEqual(["甲", "乙（已停用）", "gone（技能库里已没有）"]);
});

test("a card shows the names of four skills and the number of the others", () => {
  const mcpServers = { docs: { type: "http", enabled: false } };
  expect(describeSpecialistCapabilities({ skills: [..."abxcy"], mcpServers }, library)).toBe(
    "技能：甲、乙、x、丙 等 5 个 · 自带 1 个 MCP",
  );
});

test("a deleted skill that the person had written isn't named by its random id", () => {
  const skills = ["a", "my-skill-0f8fad5b-d9cb-469f-a165-70867728950e"];
  expect(describeSpecialistCapabilities({ skills }, library)).toBe("技能：甲、已删除的技能");
  expect(listSkillChoices(library, skills).at(-1)?.label).toBe("已删除的技能（技能库里已没有）");
});

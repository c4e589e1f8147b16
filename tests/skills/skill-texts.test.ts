// Checks the texts of all skills that are part of the program.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { findDefaultSkill } from "@velmora/shared/config/default-skills.ts";
import type { Nodes } from "mdast";
import remarkParse from "remark-parse";
import { unified } from "unified";
import { expect, test } from "vitest";
import { MARKET_CATALOG } from "../../src/main/lib/specialists/market-catalog.ts";
import { RESOURCES } from "./skill-shell.ts";

const SKILLS = ["default-skills", "curated-skills"].flatMap((kind) =>
  readdirSync(join(RESOURCES, kind)).map((slug) => `${kind}/${slug}`),
);

test("every skill of the market has a folder, and only one folder isn't in the market", () => {
  const offered = MARKET_CATALOG.skills.map(({ package: { type, slug } }) => `${type}-skills/${slug}`);
  expect(SKILLS.toSorted()).toEqual([...offered, "default-skills/computer-routines"].sort());
});

test.each(SKILLS)("%s has valid metadata, and its texts mention exactly the files of its folder", (skill) => {
  const folder = join(RESOURCES, skill);
  const read = (file: string) => readFileSync(join(folder, file), "utf8");
  const groups = "工作方式|工具与扩展|项目记忆|资料与成果";
  expect(read("SKILL.md")).toMatch(
    new RegExp(
      `^---\nname: ${skill.split("/")[1]}\ndescription: .{20,500}\ngroup: (${groups})\nversion: \\d+\\.\\d+\\.\\d+\n---\n`,
    ),
  );

  const [kind, slug] = skill.split("/");
  if (kind === "default-skills") expect(read("SKILL.md")).toContain(`\n# ${findDefaultSkill(slug!)?.name}\n`);

  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(folder, join(parentPath, name)));
  const named = files
    .filter((file) => file.endsWith(".md"))
    .flatMap((file) => [
      ...linksOf(unified().use(remarkParse).parse(read(file))).map((link) => join(dirname(file), link)),
      ...(read(file).match(/(?<=<技能目录>\/)[\w./-]+/g) ?? []),
    ]);
  expect(named.filter((file) => file.startsWith("..") || !existsSync(join(folder, file)))).toEqual([]);
  expect(files.filter((file) => !named.includes(file) && file !== "SKILL.md")).toEqual([]);
});

function linksOf(node: Nodes): string[] {
  if (node.type === "link") return [node.url];
  return "children" in node ? (node.children as Nodes[]).flatMap(linksOf) : [];
}

test("the ten themes have the contrast that their skill promises", () => {
  const rows = readFileSync(join(RESOURCES, "curated-skills/theme-factory/themes.md"), "utf8").match(
    /^\| \S+ \| #.*/gm,
  )!;
  expect(rows).toHaveLength(10);
  const weak = rows.flatMap((row) => {
    const [paper = "", panel = "", ...others] = row.match(/(?<=#)\w{6}/g)!;
    return [
      ...others.slice(0, 4).flatMap((text) => [paper, panel].map((ground) => [text, ground, 4.5] as const)),
      ...others.slice(5).map((chart) => [chart, paper, 3] as const),
    ].filter(([one, other, least]) => Math.max(light(one) / light(other), light(other) / light(one)) < least);
  });
  expect(weak).toEqual([]);
});

/** Returns the relative luminance plus the constant from the formula for contrast. */
function light(color: string): number {
  return [0.2126, 0.7152, 0.0722].reduce((sum, weight, index) => {
    const value = Number.parseInt(color.slice(index * 2, index * 2 + 2), 16) / 255;
    return sum + weight * (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4);
  }, 0.05);
}

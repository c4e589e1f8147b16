import { expect, it } from "vitest";
import { isDiagramCode, mayBeDiagramClass } from "../diagrams/diagram-source.ts";
import { detectCodeLanguage, getDetectedLanguage } from "./detect-language.ts";
import { getLanguageDisplayName, resolveLanguage } from "./languages.ts";

it("shows the usual names of languages", () => {
  const names = ["", "yml", "yaml", "bash", "SH", "constructor"].map(getLanguageDisplayName);
  expect(names).toEqual(["Code", "YAML", "Yaml", "Bash", "Shell", "Constructor"]);
  expect(["TS", "Bash", "elixir"].map(resolveLanguage)).toEqual(["typescript", "shellscript", "elixir"]);
});

it("guesses the language of a code only once", async () => {
  const code = "def total(prices):\n    return sum(price for price in prices if price is not None)";
  expect(getDetectedLanguage(code)).toBeUndefined();
  expect(await detectCodeLanguage(code)).toBe("python");
  expect(getDetectedLanguage(`${code}\n`)).toBe("python");
  expect([await detectCodeLanguage(" "), await detectCodeLanguage("好的")]).toEqual(["text", "text"]);
});

it.each([
  ["language-MMD", "anything", true],
  ["language-python", "graph TD", false],
  ["", '%%{init: {"theme": "dark"}}%%\r\n%% remark\n\n  sequenceDiagram', true],
  ["", "graph TD", true],
  ["", "graph theory", false],
  ["", "pie and cake", true],
  ["", "pieces", false],
])("given %j and %j, decides whether it is a diagram: %s", (className, code, isDiagram) => {
  expect(mayBeDiagramClass(className) && isDiagramCode(className, code)).toBe(isDiagram);
});

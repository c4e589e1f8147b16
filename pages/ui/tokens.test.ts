import { readFileSync } from "node:fs";
import { glob } from "node:fs/promises";
import { describe, expect, it } from "vitest";

const css = readFileSync(new URL("./tokens.css", import.meta.url), "utf8");

function readLook(selector: string): Record<string, string> {
  const block = css.slice(css.indexOf(`${selector} {`)).split("}")[0]!;
  return Object.fromEntries(
    [...block.matchAll(/--([\w-]+): (#[0-9a-f]{6});/g)].map(([, name, value]) => [name, value]),
  );
}

function luminance(colour: string): number {
  const [red, green, blue] = [1, 3, 5].map((start) => {
    const part = Number.parseInt(colour.slice(start, start + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

function contrast(a: string, b: string): number {
  const [light, dark] = [luminance(a), luminance(b)].sort((x, y) => y - x);
  return (light! + 0.05) / (dark! + 0.05);
}

const paper = readLook(":root");
const LOOKS = {
  paper,
  light: { ...paper, ...readLook(":root.personal-light") },
  night: { ...paper, ...readLook(":root.dark") },
};
const SURFACES = ["page", "side", "raised", "hover"];
const TEXTS = ["ink", "ink-soft", "accent", "running", "waiting", "done", "danger"];

describe.each(Object.entries(LOOKS))("%s", (_name, look) => {
  it("text is readable on every background", () => {
    const pairs = SURFACES.flatMap((surface) => TEXTS.map((text) => [text, surface] as const));
    pairs.push(["on-accent", "accent"], ["on-accent", "leaf"], ["on-accent", "danger"]);
    const weak = pairs.filter(([text, surface]) => contrast(look[text]!, look[surface]!) < 4.5);
    expect(weak).toEqual([]);
  });
});

it("only the token files contain colour values", async () => {
  const pages = new URL("..", import.meta.url).pathname;
  const colour = /#(?:[0-9a-f]{8}|[0-9a-f]{6}|[0-9a-f]{3,4})\b(?=["'\s;)\]])|\b(?:rgba?|hsla?|oklch|oklab)\(/i;
  const guilty: string[] = [];
  for await (const file of glob("{ui,rules,state,shell,settings}/**/*.{ts,tsx,css,html}", { cwd: pages })) {
    if (/tokens\.(css|test\.ts)$/.test(file)) continue;
    if (colour.test(readFileSync(pages + file, "utf8"))) guilty.push(file);
  }
  expect(guilty).toEqual([]);
});

import { readFileSync } from "node:fs";
import { runInNewContext } from "node:vm";
import type { ThemeMode, ThemeStyle } from "@velmora/shared/types/settings.ts";
import { expect, it } from "vitest";
import { applyThemeClasses, normalizeStoredThemeMode, THEME_MODES, THEME_STYLES } from "./theme-rules.ts";

/** The methods of an element's class list that the theme uses. */
class Classes extends Set<string> {
  constructor(...names: string[]) {
    super(names);
  }
  remove(...names: string[]) {
    for (const name of names) this.delete(name);
  }
  toggle(name: string, present: boolean) {
    if (present) this.add(name);
    else this.delete(name);
    return present;
  }
}

function classesOf(mode: ThemeMode, style?: ThemeStyle, systemDark = false, before = new Classes()): string[] {
  applyThemeClasses(mode, style, systemDark, before as unknown as DOMTokenList);
  return [...before].sort();
}

it("there are three themes", () => {
  const [paper, light, night] = [["personal-paper"], ["personal-light", "personal-paper"], ["dark", "personal-paper"]];
  expect(classesOf("special")).toEqual(paper);
  expect(classesOf("special", "ocean-light")).toEqual(paper);
  expect(classesOf("special", "forest-dark")).toEqual(night);
  expect(classesOf("light")).toEqual(light);
  expect(classesOf("dark")).toEqual(night);
  expect(classesOf("system", "default", true)).toEqual(night);
  expect(classesOf("system", "default", false, new Classes("dark", "theme-ocean-dark"))).toEqual(paper);
});

it("the default theme is used if none was selected", () => {
  expect(normalizeStoredThemeMode("light", undefined)).toBe("special");
  expect(normalizeStoredThemeMode("light", "default")).toBe("light");
});

it("the first frame has the same theme as the loaded page", () => {
  const html = readFileSync(new URL("../../index.html", import.meta.url), "utf8");
  const script = /<script>([\s\S]*?)<\/script>/.exec(html)![1]!;
  const paintFirst = (stored: Record<string, string>, systemDark: boolean) => {
    const classList = new Classes();
    runInNewContext(script, {
      localStorage: { getItem: (key: string) => stored[key] ?? null },
      matchMedia: () => ({ matches: systemDark }),
      document: { documentElement: { classList } },
      location: { search: "?window=quick-task" },
      URLSearchParams,
    });
    return [...classList].sort();
  };
  expect(paintFirst({}, true)).toEqual(["personal-paper"]);
  for (const mode of THEME_MODES) {
    for (const style of THEME_STYLES) {
      for (const systemDark of [true, false]) {
        const stored = { "velmora-theme-mode": mode, "velmora-theme-style": style };
        expect(paintFirst(stored, systemDark), `${mode} ${style}`).toEqual(classesOf(mode, style, systemDark));
      }
    }
  }
});

// The colours and fonts of a deck's theme, as CSS writes them.
import type { OfficeFile } from "@velmora/documents/office-file.ts";
import { attribute, child, childElements, descendants, type Element } from "@velmora/documents/xml.ts";

/** What stands in for a font of Windows elsewhere. */
const SIMILAR_FONTS: [RegExp, string][] = [
  [/sun|song|宋/i, "'Songti SC','Noto Serif CJK SC',serif"],
  [/kai|楷/i, "'Kaiti SC','AR PL UKai CN','Noto Serif CJK SC',serif"],
  [/^/, "'PingFang SC','Noto Sans CJK SC',sans-serif"],
];

export interface Theme {
  /** Returns the colour of an element that contains a solid fill. */
  fill(holder: Element | undefined): string | undefined;
  /** Returns the colour of an element that contains it directly. */
  color(holder: Element | undefined): string | undefined;
  /** The names may be the theme's own, such as "+mj-lt". */
  fontFamily(latin: string | undefined, chinese: string | undefined): string;
}

export function readTheme(file: OfficeFile, master: string): Theme {
  const part = file.relations(master).find(({ kind }) => kind === "theme")?.target;
  const root = part ? child(file.xml(part).documentElement, "a:themeElements") : undefined;
  const [roles] = descendants(file.xml(master), "p:clrMap");

  function color(holder: Element | undefined): string | undefined {
    const [entry] = childElements(holder);
    const value = attribute(entry, "lastClr") ?? attribute(entry, "val") ?? "";
    if (entry?.localName !== "schemeClr") return /^[0-9a-f]{6}$/i.test(value) ? `#${value}` : undefined;
    return color(child(root, "a:clrScheme", `a:${attribute(roles, value) ?? value}`));
  }

  function typeface(name: string): string {
    const [, size, script] = /^\+(mj|mn)-(lt|ea)$/.exec(name) ?? [];
    const fonts = child(root, "a:fontScheme", size === "mj" ? "a:majorFont" : "a:minorFont");
    const found = size ? attribute(child(fonts, script === "lt" ? "a:latin" : "a:ea"), "typeface") : name;
    return (found ?? "").replace(/[^\p{L}\d -]/gu, "");
  }

  return {
    color,
    fill: (holder) => color(child(holder, "a:solidFill")),
    fontFamily(latin = "+mn-lt", chinese = "+mn-ea") {
      const [, similar] = SIMILAR_FONTS.find(([pattern]) => pattern.test(typeface(chinese)))!;
      return `'${typeface(latin)}','${typeface(chinese)}',${similar}`;
    },
  };
}

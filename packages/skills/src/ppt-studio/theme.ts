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
  /** Returns the colour of an element that contains a fill. Of a gradient, it is the one in the middle. */
  fill(holder: Element | undefined): string | undefined;
  /** Returns the colour of an element that contains it directly. */
  color(holder: Element | undefined): string | undefined;
  /** Returns the colour with a role, such as "tx1". */
  named(role: string): string | undefined;
  /** The names may be the theme's own, such as "+mj-lt". */
  fontFamily(latin: string | undefined, chinese: string | undefined): string;
}

/** How a colour is made from another one: what is left of it, and how much white comes in. */
const SHADES: Partial<Record<string, (share: number) => [kept: number, white: number]>> = {
  lumMod: (share) => [share, 0],
  lumOff: (share) => [1, share],
  shade: (share) => [share, 0],
  tint: (share) => [share, 1 - share],
};

const PRESETS: Partial<Record<string, string>> = { white: "FFFFFF", black: "000000" };

/** Gives a colour that lets the ground through four pairs of digits, as CSS does. */
function shadeColor(color: string, entry: Element): string {
  const channels = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16));
  const shaded = childElements(entry).reduce((values, change) => {
    const share = Number(attribute(change, "val")) / 100_000;
    if (change.localName === "alpha") return share < 1 ? [...values.slice(0, 3), 255 * share] : values;
    const [kept, white] = SHADES[change.localName!]?.(share) ?? [1, 0];
    return values.map((value, index) => (index < 3 ? Math.min(255, value * kept + 255 * white) : value));
  }, channels);
  return `#${shaded.map((value) => Math.round(value).toString(16).padStart(2, "0")).join("")}`;
}

/** The colours' roles are those of the master, unless one of the `parts` that stand on it has its own. */
export function readTheme(file: OfficeFile, master: string, parts: readonly string[] = []): Theme {
  const part = file.relations(master).find(({ kind }) => kind === "theme")?.target;
  const root = part ? child(file.xml(part).documentElement, "a:themeElements") : undefined;
  const own = parts.flatMap((name) => descendants(file.xml(name), "a:overrideClrMapping"));
  const [roles] = [...own, ...descendants(file.xml(master), "p:clrMap")];

  const named = (role: string) => color(child(root, "a:clrScheme", `a:${attribute(roles, role) ?? role}`));

  function color(holder: Element | undefined): string | undefined {
    const [entry] = childElements(holder);
    const value = attribute(entry, "lastClr") ?? attribute(entry, "val") ?? "";
    const digits = PRESETS[value] ?? value;
    const known = /^[0-9a-f]{6}$/i.test(digits) ? `#${digits}` : undefined;
    const plain = entry?.localName === "schemeClr" ? named(value) : known;
    return plain && childElements(entry).length > 0 ? shadeColor(plain, entry!) : plain;
  }

  function typeface(name: string): string {
    const [, size, script] = /^\+(mj|mn)-(lt|ea)$/.exec(name) ?? [];
    const fonts = child(root, "a:fontScheme", size === "mj" ? "a:majorFont" : "a:minorFont");
    const found = size ? attribute(child(fonts, script === "lt" ? "a:latin" : "a:ea"), "typeface") : name;
    return (found ?? "").replace(/[^\p{L}\d -]/gu, "");
  }

  return {
    color,
    named,
    fill(holder) {
      const stops = childElements(child(holder, "a:gradFill", "a:gsLst"));
      return color(child(holder, "a:solidFill") ?? stops[Math.floor(stops.length / 2)]);
    },
    fontFamily(latin = "+mn-lt", chinese = "+mn-ea") {
      const [, similar] = SIMILAR_FONTS.find(([pattern]) => pattern.test(typeface(chinese)))!;
      return `'${typeface(latin)}','${typeface(chinese)}',${similar}`;
    },
  };
}

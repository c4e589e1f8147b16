// What a page's head and scripts say beside its texts: when it was published, where it leads to, and whether its texts are
// still to come.

import type { PageNode } from "./page-tree.ts";

export interface PageHints {
  /** Such as "2026-03-01". */
  published?: string;
  /** The address to which it sends its visitors at once. */
  target?: string;
  hasScripts: boolean;
  /** Whether it says so to browsers without them. */
  asksForScripts: boolean;
}

const PUBLISHED =
  /^(?:article:published_time|og:(?:article:)?(?:published_time|release_date)|.*publish(?:ed)?[-_]?(?:date|time)|pubdate|.*datepublished|dc\.date(?:\.issued)?|.*create_at|.*pub[-_:]?time|.*pub-date)$/i;
/** An article's time in the scripts of WeChat, which put it under the title. */
const WECHAT_TIME = /\b(?:ct|create_?time)\s*[=:]\s*["'](\d{10}|\d{4}-\d\d-\d\d)/i;
const FORWARDS = /\blocation(?:\.href\s*=|\s*=|\.replace\(|\.assign\()\s*["']([^"']+)["']/;
const SHANGHAI_MS = 8 * 3600 * 1000;
const DAY_MS = 24 * 3600 * 1000;
/** Where an article's date is looked for. */
const HEAD_CHARACTERS = 1000;

export function readHints(document: Pick<PageNode, "querySelectorAll">): PageHints {
  const metas = Array.from(document.querySelectorAll("meta"), (meta) => ({
    name: meta.getAttribute("property") ?? meta.getAttribute("name") ?? meta.getAttribute("itemprop") ?? "",
    action: meta.getAttribute("http-equiv") ?? "",
    content: meta.getAttribute("content") ?? "",
  }));
  const scripts = Array.from(document.querySelectorAll("script:not([type='application/ld+json'])"));
  const code = scripts.map(({ textContent }) => textContent ?? "").join("\n");
  const dates = metas.filter(({ name }) => PUBLISHED.test(name)).map(({ content }) => dayOf(content));
  const refresh = metas.find(({ action }) => /^refresh$/i.test(action))?.content;
  return {
    published: dates.find(Boolean) ?? dayOf(WECHAT_TIME.exec(code)?.[1] ?? ""),
    target: /url\s*=\s*["']?([^"']+)/i.exec(refresh ?? "")?.[1]?.trim() ?? FORWARDS.exec(code)?.[1],
    hasScripts: scripts.length > 0,
    asksForScripts: Array.from(document.querySelectorAll("noscript")).some(({ textContent }) =>
      /javascript|脚本/i.test(textContent),
    ),
  };
}

/** Whether the beginning of the text tells this day, or one beside it, since days differ between time zones. */
export function isPublishedIn(text: string, published: string): boolean {
  const head = text.replace(/\]\([^)\s]*\)/g, "").slice(0, HEAD_CHARACTERS);
  const time = Date.parse(published);
  return [-1, 0, 1].some((shift) => {
    const date = new Date(time + shift * DAY_MS);
    const [year, month, day] = [date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate()];
    const name = date.toLocaleString("en", { month: "short", timeZone: "UTC" });
    const gap = "\\D{1,3}0?";
    return new RegExp(
      `${year}${gap}${month}${gap}${day}(?!\\d)|(?<!\\d)0?(?:${month}${gap}${day}|${day}${gap}${month})${gap}${year}|${name}\\w*\\.? 0?${day}\\D{1,5}${year}|(?<!\\d)0?${day}\\D{0,4}${name}\\w*\\.?,? ${year}`,
      "i",
    ).test(head);
  });
}

function dayOf(time: string): string | undefined {
  if (/^\d{10}$/.test(time)) return new Date(Number(time) * 1000 + SHANGHAI_MS).toISOString().slice(0, 10);
  const [, year, month, day] = /^\s*(\d{4})[-/年](\d{1,2})[-/月](\d{1,2})/.exec(time) ?? [];
  return day && [year, month!.padStart(2, "0"), day.padStart(2, "0")].join("-");
}

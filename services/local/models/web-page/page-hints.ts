// What a page's head and scripts say beside its texts: when it was published, where it leads to, and whether its texts are
// still to come.

import type { PageNode } from "./page-tree.ts";

export interface PageHints {
  /** As offices name it, whose pages often have one title for all. */
  title?: string;
  /** Such as "2026-03-01". */
  published?: string;
  /** The address to which the page sends its visitors, and the one that its scripts may send them to. */
  refresh?: string;
  forward?: string;
  hasScripts: boolean;
  /** Whether it says so to browsers without them. */
  asksForScripts: boolean;
}

const PUBLISHED =
  /^(?:article:published_time|og:(?:article:)?(?:published_time|release_date)|.*publish(?:ed)?[-_]?(?:date|time)|pubdate|.*datepublished|dc\.date(?:\.issued)?|.*create_at|.*pub[-_:]?time|.*pub-date)$/i;
/** WeChat's scripts put the time under the title. */
const WECHAT_TIME = /\bvar (?:ct|createTime)\s*=\s*["'](\d{10}|\d{4}-\d\d-\d\d)/;
const FORWARDS = /\blocation(?:\.href\s*=|\s*=|\.replace\(|\.assign\()\s*["']([^"']+)["']/;
/** Longer scripts do more than that. */
const LONGEST_FORWARD = 2000;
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
    title: metas.find(({ name }) => /^ArticleTitle$/i.test(name))?.content.trim(),
    published: dates.find(Boolean) ?? dayOf(WECHAT_TIME.exec(code)?.[1] ?? ""),
    refresh: /url\s*=\s*["']?([^"']+)/i.exec(refresh ?? "")?.[1]?.trim(),
    forward: code.length < LONGEST_FORWARD ? FORWARDS.exec(code)?.[1] : undefined,
    hasScripts: scripts.length > 0,
    asksForScripts: Array.from(document.querySelectorAll("noscript")).some(({ textContent }) =>
      /javascript|脚本/i.test(textContent),
    ),
  };
}

export function dayOf(time: string): string | undefined {
  if (/^\d{10}$/.test(time)) return new Date(Number(time) * 1000 + SHANGHAI_MS).toISOString().slice(0, 10);
  const [, year, month, day] = /^\s*(\d{4})[-/年](\d{1,2})[-/月](\d{1,2})/.exec(time) ?? [];
  return day && [year, month!.padStart(2, "0"), day.padStart(2, "0")].join("-");
}

/** Whether the beginning of the text tells this day, or one beside it, since days differ between time zones. */
export function isPublishedIn(text: string, published: string): boolean {
  const head = text.replace(/\]\([^)\s]*\)/g, "").slice(0, HEAD_CHARACTERS);
  return [-1, 0, 1].some((shift) => {
    const date = new Date(Date.parse(published) + shift * DAY_MS);
    const [year, day] = [date.getUTCFullYear(), `(?<!\\d)0?${date.getUTCDate()}(?!\\d)`];
    return new RegExp(`${year}.{0,12}${day}|${day}.{0,12}${year}`).test(head);
  });
}

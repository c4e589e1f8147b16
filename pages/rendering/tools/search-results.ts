// Reads the results of a web search in several formats.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";

export interface SearchResult {
  title: string;
  url: string;
  snippet: string;
}

const SNIPPET_LENGTH = 200;

/** Tries one format after another. Returns null if none fits. */
export function parseWebSearchResults(text: string): SearchResult[] | null {
  return parseJsonResults(text) ?? parseNumberedLinks(text) ?? parseBlocks(text);
}

function parseJsonResults(text: string): SearchResult[] | null {
  const entries = parseJson(text);
  if (!Array.isArray(entries) || entries.includes(null)) return null;
  const toText = (value: unknown) => (value == null ? "" : String(value));
  return entries
    .filter((entry) => isRecord(entry) && (entry.title || entry.url))
    .map((entry) => ({
      title: toText(entry.title),
      url: toText(entry.url ?? entry.link),
      snippet: toText(entry.snippet ?? entry.description ?? entry.content),
    }));
}

const NUMBERED_LINK = /^[ \t]*\d+\.[ \t]+\[(.*?)\]\((https?:\/\/\S+)\)[ \t\r]*$/gm;

/** Reads numbered links, each followed by an excerpt and a score. */
function parseNumberedLinks(text: string): SearchResult[] | null {
  const links = [...text.matchAll(NUMBERED_LINK)];
  if (links.length === 0) return null;
  return links.map((link, index) => {
    const excerpt = text.slice(link.index + link[0].length, links[index + 1]?.index);
    const lines = excerpt.split("\n").map((line) => line.trim());
    const snippet = lines.filter((line) => line && !/^score:\s*\d+(?:\.\d+)?$/i.test(line)).join(" ");
    const url = link[2]!;
    return { title: link[1]!.trim() || url, url, snippet: snippet.slice(0, SNIPPET_LENGTH) };
  });
}

/** Reads paragraphs that each have a title and an address on separate lines. */
function parseBlocks(text: string): SearchResult[] | null {
  const blocks = text.split(/\n{2,}/).filter((block) => block.trim());
  if (blocks.length < 2) return null;
  const results = blocks.flatMap((block): SearchResult[] => {
    const lines = block.split("\n").filter((line) => line.trim());
    const urlLine = lines.find((line) => /https?:\/\//.test(line));
    const titleLine = lines.find((line) => !/https?:\/\//.test(line));
    if (urlLine === undefined || titleLine === undefined) return [];
    const others = lines.filter((line) => line !== urlLine && line !== titleLine);
    return [
      {
        title: titleLine
          .replace(/^\s*\d+\.\s*/, "")
          .replaceAll("**", "")
          .trim(),
        url: /https?:\/\/\S+/.exec(urlLine)?.[0] ?? urlLine,
        snippet: others.join(" ").slice(0, SNIPPET_LENGTH),
      },
    ];
  });
  return results.length > 0 ? results : null;
}

// What the tool prints about a session.
import type { Session } from "./sessions.ts";
import { shorten, type Turn } from "./turns.ts";

const REQUEST_START = 60;
const AROUND_MATCH = 40;
const ATTACHED_FILES = /^<attached_files>[\s\S]*?<\/attached_files>/;

export function projectName({ project }: Session): string {
  return project ? `${project.name}（${project.slug}）` : "无项目";
}

/** In local time, to the minute. */
export function timeText(time: number | undefined): string {
  const date = new Date(time ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return "未知";
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 16).replace("T", " ");
}

export function outlineLine({ number, request, steps }: Turn): string {
  const calls = new Map<string, number>();
  for (const { tool } of steps) if (tool) calls.set(tool, (calls.get(tool) ?? 0) + 1);
  const tools = [...calls].map(([tool, count]) => (count > 1 ? `${tool}×${count}` : tool)).join("、");
  return `${number}. ${shorten(request.replace(ATTACHED_FILES, "[附件]"), REQUEST_START)}${tools && ` ｜ ${tools}`}`;
}

/** A line for each turn that holds the text, in any case, where an export would show it. */
export function searchLines(turns: readonly Turn[], sought: string): string[] {
  const pattern = new RegExp(sought.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"), "i");
  return turns.flatMap(({ number, request, steps }) => {
    const places = [
      ["用户", request],
      ...steps.map(({ tool, text }) => (tool ? ["工具", `${tool} ${text}`] : ["助手", text])),
    ];
    for (const [who, text = ""] of places) {
      const at = text.search(pattern);
      if (at < 0) continue;
      const start = Math.max(at - AROUND_MATCH, 0);
      const excerpt = shorten(text.slice(start).replace(/^[\udc00-\udfff]/, ""), sought.length + 2 * AROUND_MATCH);
      return [`${number}. ${who}：${start > 0 ? "…" : ""}${excerpt}`];
    }
    return [];
  });
}

export function exportText({ title }: Session, turns: readonly Turn[]): string {
  return [`# ${title}`, ...turns.map(turnText)].join("\n\n");
}

function turnText({ number, sentAt, request, steps }: Turn): string {
  const answer = steps.map(({ tool, text }, index) => {
    const gap = tool && steps[index - 1]?.tool ? "\n" : "\n\n";
    return gap + (tool ? `- 工具 ${tool}${text && `：${text}`}` : text);
  });
  const heading = `## 第 ${number} 轮${sentAt ? `（${timeText(sentAt)}）` : ""}`;
  return `${heading}\n\n**用户**\n\n${request}${steps.length > 0 ? `\n\n**助手**${answer.join("")}` : ""}`;
}

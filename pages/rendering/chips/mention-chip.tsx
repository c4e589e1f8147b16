// A mention in a message: a file, a skill, an earlier work and the like, each with its own sign and tint.
import {
  CalendarDays,
  File,
  ListTodo,
  type LucideIcon,
  MessagesSquare,
  Server,
  Sparkles,
  UserRound,
} from "lucide-react";
import { isImagePath } from "../markdown/file-paths.ts";
import { decodePercent, type MentionKind } from "../markdown/message-urls.ts";
import { FileLinkChip } from "./file-link-chip.tsx";

interface Face {
  icon: LucideIcon;
  tint: string;
  text: string;
  title?: string;
}

interface MentionChipProps {
  kind: MentionKind;
  /** As it stands in the mention's address: percent-encoded. */
  value: string;
}

export function MentionChip({ kind, value }: MentionChipProps) {
  const decoded = decodePercent(value);
  // The only mention that opens something: a picture is there to be looked at.
  if (kind === "file" && isImagePath(decoded)) return <FileLinkChip filePath={decoded} />;
  const { icon: Icon, tint, text, title } = FACES[kind](decoded);
  return (
    <span
      title={title}
      className={`mx-0.5 inline-flex max-w-60 items-center gap-1 rounded-[5px] px-1.5 align-[-0.2em] text-[0.87em] leading-[1.6] ${tint}`}
    >
      <Icon aria-hidden className="size-3 shrink-0" />
      <span className="truncate">{text}</span>
    </span>
  );
}

const FACES: Record<MentionKind, (value: string) => Face> = {
  file: (path) => ({
    icon: File,
    tint: "bg-running/12 text-running",
    text: path.slice(path.lastIndexOf("/") + 1) || path,
    title: path,
  }),
  skill: (name) => ({ icon: Sparkles, tint: "bg-accent/12 text-accent", text: name }),
  mcp: (name) => ({ icon: Server, tint: "bg-ink-soft/12 text-ink-soft", text: name }),
  session: (value) => labelled(value, "工作记录", MessagesSquare, "bg-waiting/12 text-waiting"),
  todo: (value) => labelled(value, "Todo", ListTodo, "bg-done/12 text-done"),
  calendar_event: (value) => labelled(value, "日程", CalendarDays, "bg-danger/12 text-danger"),
  agent: (value) => {
    const label = value.split(/~|::/).slice(1).join("");
    return { icon: UserRound, tint: "bg-ink/10 text-ink", text: `@${label || "专员"}` };
  },
};

/** An id, with a label behind the first "::". */
function labelled(value: string, generic: string, icon: LucideIcon, tint: string): Face {
  const [, id = value, label = ""] = /^([\s\S]*?)::([\s\S]*)$/.exec(value) ?? [];
  return { icon, tint, text: label || `${generic} ${id.slice(0, 8)}`, title: label || id };
}

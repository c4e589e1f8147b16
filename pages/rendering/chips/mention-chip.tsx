// A mention in a message, such as a file, a skill or an earlier session. Each kind has its own icon and colour.
import { decodePercent, type MentionKind } from "@velmora/shared/utils/mention-tokens.ts";
import { useAtomValue } from "jotai";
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
import { baseName } from "../../rules/paths.ts";
import { sessionsByIdAtom } from "../../state/sessions.ts";
import { skillNamesAtom } from "../../state/skill-names.ts";
import { classNames } from "../../ui/class-names.ts";
import { isImagePath } from "../markdown/file-paths.ts";
import { CHIP, CHIP_ICON, CHIP_TEXT } from "./chip-styles.ts";
import { FileLinkChip } from "./file-link-chip.tsx";

interface ChipLook {
  icon?: LucideIcon;
  /** Sets the colour of the text. The background is a pale shade of it. */
  tint: string;
}

/** The icon and colour of each kind, wherever a mention is shown. */
export const MENTION_LOOKS: Record<MentionKind, ChipLook> = {
  file: { icon: File, tint: "[--tint:var(--running)]" },
  skill: { icon: Sparkles, tint: "[--tint:var(--accent)]" },
  mcp: { icon: Server, tint: "[--tint:var(--ink-soft)]" },
  session: { icon: MessagesSquare, tint: "[--tint:var(--waiting)]" },
  todo: { icon: ListTodo, tint: "[--tint:var(--done)]" },
  calendar_event: { icon: CalendarDays, tint: "[--tint:var(--danger)]" },
  agent: { icon: UserRound, tint: "[--tint:var(--ink)]" },
};

interface ChipFaceProps extends ChipLook {
  text: string;
  title?: string;
}

export function ChipFace({ icon: Icon, tint, text, title }: ChipFaceProps) {
  return (
    <span
      title={title}
      className={classNames(
        CHIP,
        "bg-[color-mix(in_srgb,var(--tint)_12%,var(--raised))] text-(--tint) leading-[1.6]",
        tint,
      )}
    >
      {Icon && <Icon aria-hidden className={classNames("size-3", CHIP_ICON)} />}
      <span className={classNames("truncate", CHIP_TEXT)}>{text}</span>
    </span>
  );
}

interface MentionChipProps {
  kind: MentionKind;
  /** Percent-encoded, as in the mention's address. */
  value: string;
}

export function MentionChip({ kind, value }: MentionChipProps) {
  const decoded = decodePercent(value);
  // Pictures are the only mentions that can be opened.
  if (kind === "file" && isImagePath(decoded)) return <FileLinkChip filePath={decoded} />;
  const face = { ...MENTION_LOOKS[kind], ...LABELS[kind](decoded) };
  if (kind === "skill") return <SkillChip slug={decoded} face={face} />;
  return kind === "session" ? <SessionChip id={decoded} face={face} /> : <ChipFace {...face} />;
}

function SkillChip({ slug, face }: { slug: string; face: ChipFaceProps }) {
  return <ChipFace {...face} text={useAtomValue(skillNamesAtom).get(slug) ?? slug} />;
}

/** Shows the session's current title, or the mention's own text if the session no longer exists. */
function SessionChip({ id, face }: { id: string; face: ChipFaceProps }) {
  const title = useAtomValue(sessionsByIdAtom).get(id)?.title;
  return <ChipFace {...face} {...(title && { text: title, title })} />;
}

const LABELS: Record<MentionKind, (value: string) => { text: string; title?: string }> = {
  file: (path) => ({ text: baseName(path), title: path }),
  skill: (text) => ({ text }),
  mcp: (text) => ({ text }),
  session: (value) => labelled(value, "工作记录"),
  todo: (value) => labelled(value, "Todo"),
  calendar_event: (value) => labelled(value, "日程"),
  agent: (value) => ({ text: `@${value.split(/~|::/).slice(1).join("") || "专员"}` }),
};

/** Splits a value into an id and, after the first "::", a label. */
function labelled(value: string, generic: string) {
  const [, id = value, label = ""] = /^([\s\S]*?)::([\s\S]*)$/.exec(value) ?? [];
  return { text: label || `${generic} ${id.slice(0, 8)}`, title: label || id };
}

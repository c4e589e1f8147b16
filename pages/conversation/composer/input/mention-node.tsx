// The chips in the composer's text for files, skills, other sessions and so on. For the caret, each is a single
// character. Drafts are stored with the chips' HTML, and the message text is created from it.
import Mention from "@tiptap/extension-mention";
import { NodeViewWrapper, ReactNodeViewRenderer } from "@tiptap/react";
import type { SuggestionOptions } from "@tiptap/suggestion";
import type { MentionKind } from "@velmora/shared/utils/mention-tokens.ts";
import { useAtomValue } from "jotai";
import { Folder } from "lucide-react";
import { ChipFace, MENTION_LOOKS } from "../../../rendering/chips/mention-chip.tsx";
import { isImagePath } from "../../../rendering/markdown/file-paths.ts";
import { sessionsByIdAtom } from "../../../state/sessions.ts";

const REFERENCE_TYPES = ["todo", "calendar_event", "agent"] as const;
type ReferenceType = (typeof REFERENCE_TYPES)[number];

export interface MentionAttributes {
  /** The path, the skill's slug, the name of the MCP server, or the id of the session or specialist. */
  id: string;
  label?: string | null;
  /** "@" for files and folders, "/" for skills, "#" for MCP servers, "&" for everything else. */
  mentionSuggestionChar?: string;
  referenceType?: ReferenceType | null;
  isDirectory?: boolean;
  /** Whether it was selected in the command menu. */
  commandMenuMention?: boolean;
  /** Only for a quote from the conversation: the part of its token after "&quote:". */
  agentHistoryQuote?: string | null;
}

const KIND_OF_TRIGGER: Record<string, MentionKind> = { "/": "skill", "#": "mcp", "&": "session" };

function kindOf({ agentHistoryQuote, referenceType, mentionSuggestionChar = "@" }: MentionAttributes) {
  return agentHistoryQuote ? "quote" : (referenceType ?? KIND_OF_TRIGGER[mentionSuggestionChar] ?? "file");
}

function shownText(chip: MentionAttributes): string {
  const name = chip.label || chip.id;
  const isNamedByAt = (chip.mentionSuggestionChar || "@") === "@" || chip.referenceType === "agent";
  return isNamedByAt && kindOf(chip) !== "quote" ? `@${name}` : name;
}

function lookOf(chip: MentionAttributes) {
  const kind = kindOf(chip);
  if (kind === "quote") return { tint: "bg-hover text-ink" };
  return { ...MENTION_LOOKS[kind], ...(kind === "file" && chip.isDirectory && { icon: Folder }) };
}

function MentionView({ node }: { node: { attrs: object } }) {
  const attributes = node.attrs as MentionAttributes;
  // A chip that was created from a token has no title, so it is looked up.
  const title = useAtomValue(sessionsByIdAtom).get(attributes.id)?.title;
  const chip = title && kindOf(attributes) === "session" ? { ...attributes, label: title } : attributes;
  return (
    <NodeViewWrapper as="span">
      <ChipFace {...lookOf(chip)} text={shownText(chip)} title={kindOf(chip) === "file" ? chip.id : undefined} />
    </NodeViewWrapper>
  );
}

type Attributes = Record<string, string>;

/** Defines an attribute of the chip, and how it is written to HTML. Empty values are left out. */
function inHtml(
  name: keyof MentionAttributes,
  attribute: string,
  fallback: unknown = null,
  read = (text: string | null): unknown => text,
) {
  return {
    default: fallback,
    parseHTML: (element: HTMLElement) => read(element.getAttribute(attribute)) ?? fallback,
    renderHTML: (chip: Record<string, unknown>): Attributes => (chip[name] ? { [attribute]: String(chip[name]) } : {}),
  };
}

const isTrue = (text: string | null) => text === "true";
const readReferenceType = (text: string | null) => REFERENCE_TYPES.find((type) => type === text);

export const MENTION = "mention";

export function createMentionNode(suggestion: Omit<SuggestionOptions, "editor">) {
  return Mention.extend({
    name: MENTION,
    addAttributes: () => ({
      id: inHtml("id", "data-id"),
      label: inHtml("label", "data-label"),
      mentionSuggestionChar: inHtml("mentionSuggestionChar", "data-mention-suggestion-char", "@"),
      agentHistoryQuote: inHtml("agentHistoryQuote", "data-mention-quote"),
      referenceType: inHtml("referenceType", "data-mention-reference-type", null, readReferenceType),
      commandMenuMention: inHtml("commandMenuMention", "data-command-menu-mention", false, isTrue),
      isDirectory: inHtml("isDirectory", "data-mention-is-directory", false, isTrue),
    }),
    addNodeView: () =>
      ReactNodeViewRenderer(MentionView, {
        as: "span",
        attrs: ({ node, HTMLAttributes }) => ({
          ...HTMLAttributes,
          ...outerAttributes(node.attrs as MentionAttributes),
        }),
      }),
  }).configure({
    suggestion,
    deleteTriggerWithBackspace: true,
    renderHTML: ({ options, node }) => {
      const chip = node.attrs as MentionAttributes;
      return ["span", { ...options.HTMLAttributes, ...outerAttributes(chip) }, shownText(chip)];
    },
    renderText: ({ node }) => `${node.attrs.mentionSuggestionChar || "@"}${node.attrs.label || node.attrs.id}`,
  });
}

function outerAttributes(chip: MentionAttributes): Attributes {
  const isPreviewable = kindOf(chip) === "file" && !chip.isDirectory && isImagePath(chip.id);
  return { "data-type": MENTION, ...(isPreviewable && { "data-mention-previewable": "true" }) };
}

// The extensions of the composer's editor. Plain text consists of paragraphs, line breaks and chips, formatted text
// also supports Markdown.
import type { AnyExtension } from "@tiptap/core";
import CodeBlockLowlight from "@tiptap/extension-code-block-lowlight";
import Link from "@tiptap/extension-link";
import Placeholder from "@tiptap/extension-placeholder";
import Underline from "@tiptap/extension-underline";
import StarterKit, { type StarterKitOptions } from "@tiptap/starter-kit";
import { common, createLowlight } from "lowlight";
import { pastedCode } from "../../../rendering/editor/pasted-code.ts";

/** Parts of the kit that are replaced by other extensions or aren't needed. */
const NEVER: Partial<StarterKitOptions> = { codeBlock: false, link: false, underline: false, dropcursor: false };

const PLAIN: Partial<StarterKitOptions> = {
  blockquote: false,
  bold: false,
  bulletList: false,
  code: false,
  heading: false,
  horizontalRule: false,
  italic: false,
  listItem: false,
  listKeymap: false,
  orderedList: false,
  strike: false,
};

export function createExtensions(isFormatted: boolean, getPlaceholder: () => string): AnyExtension[] {
  const base = [
    StarterKit.configure({ ...NEVER, ...(!isFormatted && PLAIN) }),
    Placeholder.configure({ placeholder: getPlaceholder, showOnlyWhenEditable: false }),
  ];
  if (!isFormatted) return base;
  return [
    ...base,
    Underline,
    Link.configure({ openOnClick: false, autolink: false, linkOnPaste: false }),
    CodeBlockLowlight.configure({ lowlight: createLowlight(common) }),
    pastedCode,
  ];
}

// What the composer's editor can hold. Plain input knows paragraphs, line breaks and chips; formatted input also knows
// what Markdown can say.
import type { AnyExtension } from "@tiptap/core";
import CodeBlockLowlight from "@tiptap/extension-code-block-lowlight";
import Link from "@tiptap/extension-link";
import Placeholder from "@tiptap/extension-placeholder";
import Underline from "@tiptap/extension-underline";
import StarterKit, { type StarterKitOptions } from "@tiptap/starter-kit";
import { common, createLowlight } from "lowlight";

/** Parts of the kit that we replace by our own extensions, or don't want. */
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
  ];
}

// Puts a text into a field as if it had been typed. The person has to send it.
import { toast } from "sonner";
import { copyText } from "../../rendering/code/copy-text.ts";
import type { Companion, CompanionPrefillStatus } from "./companion.ts";
import { findVisible, hasTextOrValue, isEditableElement, isFormField } from "./inspection.ts";
import { findCompanionTarget } from "./live-page.ts";
import { companionTargetSelectors, EDITOR, marked } from "./targets.ts";

/** The fields for a text from the model if its step doesn't point at one. */
const DRAFT_FIELDS = [
  marked("workflows-input"),
  "#workflow-goal",
  ".vl-workflow-design input",
  ".vl-modal :is(textarea, input:not([type=hidden], [type=checkbox]))",
  companionTargetSelectors["chat.input"],
].join(", ");

export async function fillCompanionSample(guide: Companion, text: string): Promise<CompanionPrefillStatus> {
  const target = findCompanionTarget(guide.step, guide.edition, guide.watch?.session);
  const other = guide.isAgent ? findVisible(DRAFT_FIELDS).find(isEditableElement) : undefined;
  if ([target, other].some((field) => field && fillCompanionField(field, text))) return "filled";
  try {
    await copyText(text);
    return "copied";
  } catch {
    toast.error("复制失败，请选中示例文字复制");
    return "idle";
  }
}

function fillCompanionField(field: HTMLElement, text: string): boolean {
  if (!isEditableElement(field)) return false;
  field.focus();
  if (isFormField(field)) {
    // React replaces the element's own setter and ignores changes that are made with it, so this uses the prototype's.
    Reflect.set(Object.getPrototypeOf(field), "value", text, field);
    field.dispatchEvent(new Event("input", { bubbles: true }));
    return true;
  }
  getSelection()?.selectAllChildren(field);
  typeLines(text);
  // Compared without white space, because line breaks aren't part of the field's text.
  if (withoutSpace(field.textContent) !== withoutSpace(text)) {
    if (field.matches(EDITOR)) return false;
    field.textContent = text;
    field.dispatchEvent(new InputEvent("input", { bubbles: true, inputType: "insertText", data: text }));
  }
  return hasTextOrValue(field);
}

/** If they were inserted together, an editor would make a paragraph of each line, with an empty line after it. */
function typeLines(text: string): void {
  for (const [index, line] of text.split("\n").entries()) {
    if (index > 0) document.execCommand("insertLineBreak");
    if (line) document.execCommand("insertText", false, line);
  }
}

const withoutSpace = (text: string) => text.replace(/\s/g, "");

// Reads a model's answer for the guide. Models often make small mistakes in its form, which are corrected as far as
// possible.
import { readCompanionTarget } from "@velmora/shared/config/companion-targets.ts";
import {
  type CompanionTurn,
  companionActionSchema,
  companionCompletionSchema,
  TURN_LIMITS,
} from "@velmora/shared/types/companion.ts";
import { VIEW_USES } from "./prompt.ts";

type Fields = Record<string, unknown>;

/**
 * Undefined if the answer contains no object with an action and a reply. With `takesWords`, plain text counts as a
 * reply.
 */
export function readTurn(answer: string, modelName: string, takesWords = false): CompanionTurn | undefined {
  // Some models write their thoughts first, which may contain drafts of the object.
  const said = answer.split("</think>").at(-1)!;
  const words = takesWords && !said.includes("{") ? [{ action: "ask_user", reply: said }] : [];
  for (const fields of [...objectsIn(said), ...words] as Fields[]) {
    const action = companionActionSchema.safeParse(fields.action).data;
    const reply = cut(fields.reply, TURN_LIMITS.reply);
    if (!action || !reply) continue;
    const view = cut(fields.navigate_view);
    const quickReplies = Array.isArray(fields.quick_replies) ? fields.quick_replies : [];
    return {
      ...readAim(action, fields),
      reply,
      title: cut(fields.title, TURN_LIMITS.title),
      body: cut(fields.body, TURN_LIMITS.body),
      navigate_view: Object.hasOwn(VIEW_USES, view) ? view : null,
      prefill: cut(fields.prefill, TURN_LIMITS.prefill),
      concept_tip: cut(fields.concept_tip, TURN_LIMITS.tip),
      quick_replies: quickReplies
        .flatMap((text) => cut(text, TURN_LIMITS.reply) || [])
        .slice(0, TURN_LIMITS.quickReplies),
      model_used: cut(modelName, TURN_LIMITS.model),
    };
  }
}

function readAim(
  action: CompanionTurn["action"],
  fields: Fields,
): Pick<CompanionTurn, "action" | "target" | "completion"> {
  if (action === "wait_for_progress") return { action, target: "personal.chat.reply", completion: "reply-completed" };
  const named = cut(fields.target);
  if (!named && action !== "guide_element") return { action, target: null, completion: null };
  const target = named.startsWith("personal.") ? named : `personal.${named}`;
  const key = readCompanionTarget(target, "personal");
  if (!key) return { action: "ask_user", target: null, completion: null };
  const usual = key === "chat.input" ? "input" : "click";
  const completion = companionCompletionSchema.safeParse(fields.completion).data;
  return { action, target, completion: completion ?? (action === "guide_element" ? usual : null) };
}

/** Shortens a text without cutting a character in half. Returns "" for other values. */
function cut(value: unknown, limit?: number): string {
  return typeof value === "string"
    ? value
        .trim()
        .slice(0, limit)
        .replace(/[\ud800-\udbff]$/, "")
    : "";
}

/** All JSON objects in the text, from left to right. */
function* objectsIn(text: string): Generator<Fields> {
  for (const { index } of text.matchAll(/\{\s*"/g)) {
    try {
      yield JSON.parse(text.slice(index, endOfObject(text, index)));
    } catch {
      // Not JSON, so the search continues.
    }
  }
}

function endOfObject(text: string, start: number): number {
  let depth = 0;
  for (const { 0: token, index } of text.slice(start).matchAll(/"(?:[^"\\]|\\.)*"|[{}]/gs)) {
    if (token === "{") depth++;
    if (token === "}" && --depth === 0) return start + index + 1;
  }
  return text.length;
}

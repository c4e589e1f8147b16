// Whether a provider has refused a text in the conversation, and not the request's form. Some say so only in the middle of
// an answer, where the local service doesn't look.
import { readRefusal } from "./model-refusal.ts";

const REFUSED_CONTENT =
  /Content Exists Risk|data_?inspection_?failed|inappropriate content|"code":"?1301\b|敏感内容|new_sensitive|finish_reason: sensitive|content_filter|content_policy_violation|considered high risk/i;

export const hasWordsOfRefusedContent = (said: string): boolean => REFUSED_CONTENT.test(said);

export function tellsOfRefusedContent(errorText: string): boolean {
  const refusal = readRefusal(errorText);
  return refusal ? refusal.cause === "content" : REFUSED_CONTENT.test(errorText);
}

// What the guide stores for each account: the current step of each tutorial, and whether it has greeted the person.
import type { CompanionTutorial } from "@velmora/shared/types/companion.ts";

export function companionProgressKey(identity: string | null, { id, revision }: CompanionTutorial): string {
  return `velmora-companion:${identity}:${id}:${revision}`;
}

export const companionGreetedKey = (identity: string | null) => `velmora-companion-greeted:${identity}`;

/**
 * A finished tutorial starts again. If it was left while waiting for a reply, it continues at the step that sends the
 * message, because a reply can only be watched from there.
 */
export function findResumeIndex({ steps, edition }: CompanionTutorial, stored: string | null): number {
  const index = Number(stored);
  const step = steps[index];
  if (!step) return 0;
  if (step.completion !== "reply-completed") return index;
  const sending = steps
    .slice(0, index)
    .findLastIndex(({ target, completion }) => target === `${edition}.chat.send` && completion === "click");
  return sending >= 0 ? sending : Math.max(0, index - 1);
}

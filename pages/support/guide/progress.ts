// What the guide remembers of a person in the page's storage: how far each tutorial has come, and that it has said hello.
import type { CompanionTutorial } from "@velmora/shared/types/companion.ts";

export function companionProgressKey(identity: string | null, { id, revision }: CompanionTutorial): string {
  return `velmora-companion:${identity}:${id}:${revision}`;
}

export const companionGreetedKey = (identity: string | null) => `velmora-companion-greeted:${identity}`;

/** A finished tutorial starts again. A reply can only be watched from its sending, so one that was awaited is sent again. */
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

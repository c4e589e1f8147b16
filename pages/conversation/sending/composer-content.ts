// What a person has prepared in the composer, as one thing: it leaves the composer when the key is pressed, and comes back
// whole when it cannot be sent. Whatever was written meanwhile stays.
import type { Getter, Setter } from "jotai";
import { bumpMapKey, setMapKey } from "../../shell/state/collections.ts";
import { agentDraftRevisionAtom, agentDraftsAtom } from "../../shell/state/composer.ts";

export interface ComposerContent {
  text: string;
}

/** Puts the text behind the present draft. The composer reads it again. */
export function returnToComposer(
  { get, set }: { get: Getter; set: Setter },
  sessionId: string,
  { text }: ComposerContent,
): void {
  const draft = get(agentDraftsAtom).get(sessionId) ?? "";
  set(agentDraftRevisionAtom, (revisions) => bumpMapKey(revisions, sessionId));
  set(agentDraftsAtom, (drafts) => setMapKey(drafts, sessionId, draft.trim() ? `${draft.trimEnd()}\n\n${text}` : text));
}

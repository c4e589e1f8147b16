// The model channels and what new sessions start with.
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { atom } from "jotai";
import { sessionMapAtom } from "./session-cells.ts";

export const modelChannelsAtom = atom<ModelChannel[]>([]);
/** True once the first list at start has arrived. */
export const modelChannelsLoadedAtom = atom(false);
export const defaultAgentChannelIdAtom = atom<string | null>(null);
export const defaultAgentModelIdAtom = atom<string | null>(null);

/** What was chosen for one session, in place of the defaults. */
export const sessionChannelIdAtom = sessionMapAtom<string>();
export const sessionModelIdAtom = sessionMapAtom<string>();

/** The model picker of the composer is open; an error card opens it to offer another model. */
export const modelPickerOpenAtom = atom(false);

// The display names of skills. Messages and records contain the name of the skill's folder instead.
import { atom } from "jotai";

/** The names from all workspaces that have been opened. */
export const skillNamesAtom = atom<ReadonlyMap<string, string>>(new Map());

// What people call each skill. Messages and records know it by the name of its folder.
import { atom } from "jotai";

/** The names from all workspaces that were open so far. */
export const skillNamesAtom = atom<ReadonlyMap<string, string>>(new Map());

// Finds the places at which the answer to a request may look, so that their disks can be asked before.
import { isAbsolute } from "node:path";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { isNetworkPath } from "@velmora/shared/utils/path-compare.ts";
import { listAgentWorkspaces } from "../workspaces/workspace-index.ts";
import type { PathGuard } from "./path-guard.ts";

/** Longer texts are contents. */
const LONGEST_NAME = 4096;

/** The paths in a page's request, and all folders of the sessions and workspaces that it names. */
export function findRequestPlaces(args: readonly unknown[], guard: Pick<PathGuard, "roots">): string[] {
  const findPlaces = (value: unknown): string[] => {
    if (typeof value === "string") return isPath(value) ? [value] : placesOf(value);
    // Lists don't hold names of sessions or workspaces.
    if (Array.isArray(value)) return value.filter(isPath);
    return isRecord(value) && !ArrayBuffer.isView(value) ? Object.values(value).flatMap(findPlaces) : [];
  };
  const placesOf = (name: string) => {
    if (name === "" || name.length > LONGEST_NAME) return [];
    const workspace = listAgentWorkspaces().find(({ id, slug }) => name === id || name === slug);
    return guard.roots({ sessionId: name, workspaceSlug: workspace?.slug });
  };
  return args.flatMap(findPlaces);
}

/** Another computer isn't asked, since a stranger may have named it. */
const isPath = (value: unknown): value is string =>
  typeof value === "string" && value.length <= LONGEST_NAME && isAbsolute(value) && !isNetworkPath(value);

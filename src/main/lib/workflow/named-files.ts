// Finds the files that a result names, in the members that the script language reserves for them.
import { resolve } from "node:path";

const PATH_FIELDS = new Set(["artifactPath", "reportPath"]);

/** Returns absolute paths. The files may not exist. */
export function listNamedFiles(result: unknown, workingFolder: string): string[] {
  const named = new Set<string>();
  const walk = (value: unknown) => {
    for (const [key, field] of typeof value === "object" && value ? Object.entries(value) : []) {
      if (typeof field !== "string") walk(field);
      else if (field && PATH_FIELDS.has(key)) named.add(resolve(workingFolder, field));
    }
  };
  walk(result);
  return [...named];
}

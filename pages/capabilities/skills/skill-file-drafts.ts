// The unsaved texts of a skill's files. They are kept when another file is opened or when a file is renamed.

import { useDraft } from "../../drafts/use-draft.ts";
import { isSameOrInside } from "../../rules/paths.ts";

export interface FileDraft {
  /**
   * The text of the file when the draft was started. Undefined if the file was deleted and the person wants it back.
   */
  read?: string;
  typed: string;
}

export type SkillFileDrafts = ReturnType<typeof useSkillFileDrafts>;

export function useSkillFileDrafts(place: string) {
  const draft = useDraft<Record<string, FileDraft>>(place, {});
  const all = () => draft.latest().typed;
  const put = (path: string, file: FileDraft | undefined) => {
    const { [path]: _, ...others } = all();
    draft.change(file ? { ...others, [path]: file } : others);
  };
  return {
    paths: Object.keys(draft.value),
    of: (path: string): FileDraft | undefined => all()[path],
    put,
    type(path: string, typed: string, stored = "") {
      const { read = stored } = all()[path] ?? {};
      put(path, typed === read ? undefined : { read, typed });
    },
    /**
     * Moves the drafts to the new paths of their files. For a deleted file, `toPath` returns undefined, and the draft
     * is removed.
     */
    move(toPath: (path: string) => string | undefined) {
      const moved = Object.entries(all()).flatMap(([path, file]) => {
        const next = toPath(path);
        return next === undefined ? [] : [[next, file] as const];
      });
      draft.change(Object.fromEntries(moved));
    },
  };
}

export const movePath = (from: string, to: string) => (path: string) =>
  isSameOrInside(from, path) ? to + path.slice(from.length) : path;

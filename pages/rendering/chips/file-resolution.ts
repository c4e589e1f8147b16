// Finds out for a chip whether its file exists, and where. The core is only asked once the chip is visible or under the
// pointer.
import type { ResolvedFile } from "@velmora/shared/types/files.ts";
import { isNetworkPath } from "@velmora/shared/utils/path-compare.ts";
import { useStore } from "jotai";
import { type RefObject, useCallback, useEffect, useRef, useState } from "react";
import { workspaceFilesVersionAtom } from "../../state/files.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";

/** The full path, or null if the file is missing. */
type Answer = string | null;

/** A missing file may be created later, so this answer is only valid until the workspace's files change. */
const answers = new Map<string, { path: Answer; version: number }>();

function recall(key: string, version: number): Answer | undefined {
  const answer = answers.get(key);
  return answer && (answer.path !== null || answer.version === version) ? answer.path : undefined;
}

export interface FileResolution {
  /** Undefined while unknown. */
  resolved: Answer | undefined;
  /** Asks the core now, even if the chip isn't visible yet. */
  resolve(): void;
}

export function useFileResolution(
  path: string,
  basePaths: readonly string[],
  chip: RefObject<Element | null>,
): FileResolution {
  const store = useStore();
  const key = [path, basePaths.join("\0")].join("\0");
  const [known, setKnown] = useState<{ key: string; path: Answer }>();
  const asking = useRef<string>(undefined);
  const remembered = recall(key, store.get(workspaceFilesVersionAtom));
  const resolved = remembered ?? (known?.key === key ? known.path : remembered);

  const resolve = useCallback(() => {
    const version = store.get(workspaceFilesVersionAtom);
    // Another chip of the same file may have asked since this one was rendered.
    const found = recall(key, version);
    if (found !== undefined) return setKnown({ key, path: found });
    if (asking.current === key) return;
    asking.current = key;
    const [sessionId, candidateBasePaths] = [store.get(currentAgentSessionIdAtom) ?? undefined, [...basePaths]];
    pageBridge
      .resolveFilePath(path, {
        sessionId,
        ...(candidateBasePaths.length > 0 && { candidateBasePaths }),
        unasked: true,
      })
      .then((file: ResolvedFile | null) => {
        // Files on other computers aren't checked before a click, so it isn't known whether they are missing.
        if (asking.current !== key || (!file && isNetworkPath(path))) return;
        const answer = file?.resolvedPath ?? null;
        answers.set(key, { path: answer, version });
        setKnown({ key, path: answer });
      })
      // After an error the file stays unknown. The next call of `resolve` asks again.
      .catch(() => {})
      .finally(() => {
        if (asking.current === key) asking.current = undefined;
      });
  }, [store, key, path, basePaths]);

  // Ignores the answer if the chip is gone, or shows another file by then.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each key
  useEffect(() => {
    return () => {
      asking.current = undefined;
    };
  }, [key]);

  useEffect(() => {
    if (resolved) return;
    let stop = resolved === undefined ? onceVisible(chip.current, resolve) : () => {};
    const unsubscribe = store.sub(workspaceFilesVersionAtom, () => {
      stop();
      stop = onceVisible(chip.current, resolve);
    });
    return () => {
      stop();
      unsubscribe();
    };
  }, [resolved, resolve, store, chip]);

  return { resolved, resolve };
}

function onceVisible(element: Element | null, run: () => void): () => void {
  if (!element || typeof IntersectionObserver === "undefined") return () => {};
  const observer = new IntersectionObserver((entries) => {
    if (!entries.some((entry) => entry.isIntersecting)) return;
    observer.disconnect();
    run();
  });
  observer.observe(element);
  return () => observer.disconnect();
}

// Where the relative paths of a message start, and which file a bare name means. The page around a message says so.
import { createContext, type ReactNode, use } from "react";

const NO_PATHS: readonly string[] = [];
const BasePathsContext = createContext<readonly string[]>(NO_PATHS);
const FileNameMapContext = createContext<ReadonlyMap<string, string> | null>(null);

interface BasePathsProviderProps {
  basePaths: readonly string[];
  children: ReactNode;
}

/** In order of preference. Give the same list as long as nothing in it changes. */
export function BasePathsProvider({ basePaths, children }: BasePathsProviderProps) {
  return <BasePathsContext value={basePaths}>{children}</BasePathsContext>;
}

export const useBasePaths = () => use(BasePathsContext);

interface FileNameMapProviderProps {
  /** From a bare file name to its full path. Names that several files share are left out. */
  map: ReadonlyMap<string, string>;
  children: ReactNode;
}

export function FileNameMapProvider({ map, children }: FileNameMapProviderProps) {
  return <FileNameMapContext value={map}>{children}</FileNameMapContext>;
}

export const useFileNameMap = () => use(FileNameMapContext);

export function collectBasePaths(basePath?: string, basePaths: readonly string[] = NO_PATHS): readonly string[] {
  const all = [...new Set([basePath, ...basePaths])].filter((path): path is string => Boolean(path));
  return all.length > 0 ? all : NO_PATHS;
}

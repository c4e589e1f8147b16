// The folders in which a message's relative paths are looked for, and the files that bare names stand for. Each is
// provided by the component that shows the message.
import { createContext, type ReactNode, use } from "react";

const NO_PATHS: readonly string[] = [];
const BasePathsContext = createContext<readonly string[]>(NO_PATHS);
const FileNameMapContext = createContext<ReadonlyMap<string, string> | null>(null);

interface BasePathsProviderProps {
  basePaths: readonly string[];
  children: ReactNode;
}

/** `basePaths` are in order of preference. Pass the same array as long as nothing in it changes. */
export function BasePathsProvider({ basePaths, children }: BasePathsProviderProps) {
  return <BasePathsContext value={basePaths}>{children}</BasePathsContext>;
}

export const useBasePaths = () => use(BasePathsContext);

interface FileNameMapProviderProps {
  /** Maps bare file names to full paths. Names that several files share are left out. */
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

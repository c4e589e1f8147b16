// npm silently leaves an optional package out of the lock file when it can't find it. `npm ci` then fails, and on the system
// for which that package holds the binaries, the program doesn't load.

export interface LockFile {
  packages: Record<string, { optionalDependencies?: Record<string, string> }>;
}

export function checkLock({ packages }: LockFile): string[] {
  const isLocked = (name: string, from: string): boolean => {
    if (Object.hasOwn(packages, `${from && `${from}/`}node_modules/${name}`)) return true;
    return from !== "" && isLocked(name, from.slice(0, Math.max(0, from.lastIndexOf("/node_modules/"))));
  };
  return Object.entries(packages).flatMap(([place, { optionalDependencies = {} }]) =>
    Object.keys(optionalDependencies)
      .filter((name) => !isLocked(name, place))
      .map((name) => `${place || "package.json"}: the optional package ${name} is not in the lock file`),
  );
}

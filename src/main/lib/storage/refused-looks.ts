// Lets the file functions of Node.js fail at once where a look would hang, whoever calls them.
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

type Operation = (...args: unknown[]) => unknown;
type Operations = Record<string, unknown>;

/** Streams open their files with the other functions. What begins with a capital letter is no function to call. */
const LOOKS = /^(?!create)[a-z]/;
/** The second argument of these is a path, too. */
const TWO_PATHS = /^(?:rename|copyFile|link|cp)(?:Sync)?$/;

/** `refuse` returns the error for a path that must not be looked at. The returned function ends this. */
export function refuseLooks(refuse: (path: string) => Error | undefined): () => void {
  const replace = (operations: object, fail: (name: string, error: Error, args: unknown[]) => unknown) => {
    const all = operations as Operations;
    const names = Object.keys(all).filter((name) => LOOKS.test(name) && typeof all[name] === "function");
    const originals = Object.fromEntries(names.map((name) => [name, all[name] as Operation]));
    for (const [name, real] of Object.entries(originals)) {
      all[name] = new Proxy(real, {
        apply(_real, self, args: unknown[]) {
          const paths = args.slice(0, TWO_PATHS.test(name) ? 2 : 1);
          const error = paths.map((path) => (typeof path === "string" ? refuse(path) : undefined)).find(Boolean);
          return error ? fail(name, error, args) : Reflect.apply(real, self, args);
        },
      });
    }
    return () => Object.assign(all, originals);
  };
  const restores = [
    replace(fs.promises, (_name, error) => Promise.reject(error)),
    // These two have a member "native", which does the same.
    replace(fs.realpath, failAsUsual),
    replace(fs.realpathSync, failAsUsual),
    replace(fs, failAsUsual),
  ];
  syncBuiltinESMExports();
  return () => {
    for (const restore of restores) restore();
    syncBuiltinESMExports();
  };
}

function failAsUsual(name: string, error: Error, args: unknown[]): unknown {
  if (name === "existsSync") return false;
  const callback = args.at(-1);
  if (typeof callback !== "function" || name.startsWith("watch")) throw error;
  process.nextTick(callback as Operation, error);
}

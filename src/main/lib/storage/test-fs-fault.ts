// Lets file operations fail in tests where a real fault (a full disk, a busy file) can't be had on every machine.
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

type Operation =
  "cpSync" | "renameSync" | "rmSync" | "readFileSync" | "copyFileSync" | "writeFileSync" | "truncateSync";

/** `before` sees each call first and may throw in its place. The returned function ends the fault. */
export function injectFault<Name extends Operation>(
  name: Name,
  before: (...args: Parameters<(typeof fs)[Name]>) => void,
): () => void {
  const real = fs[name] as (...args: unknown[]) => unknown;
  const replace = (operation: unknown) => {
    Object.assign(fs, { [name]: operation });
    syncBuiltinESMExports();
  };
  replace((...args: unknown[]) => {
    before(...(args as Parameters<(typeof fs)[Name]>));
    return real(...args);
  });
  return () => replace(real);
}

export function fsError(code: string): Error {
  return Object.assign(new Error(code), { code });
}

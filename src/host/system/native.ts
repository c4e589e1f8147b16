// Calls into the system's own libraries. Services take this as an argument, so that tests can play each system.

import { createRequire } from "node:module";
import { promisify } from "node:util";

/** Handles and whole numbers come back as numbers, pointers as big integers. */
export type NativeCall = (...args: unknown[]) => number;

export interface Native {
  /** Each function is given by its C type without the name, such as "int (void *, uint)". */
  functions<Name extends string>(library: string, types: Record<Name, string>): Record<Name, NativeCall>;
  /** The same for one function that blocks: it runs on a thread of the runtime's pool. */
  waiting(library: string, name: string, type: string): (...args: unknown[]) => Promise<number>;
  /** Names a C record for the types of functions. Naming it again does nothing. */
  record(name: string, members: Record<string, string>): void;
  /** A pointer through which the system may call us, for as long as the process lives. */
  callback(type: string, run: (...args: number[]) => number): unknown;
  /** A copy of memory that belongs to a library. */
  read(pointer: bigint, length: number): Buffer;
  /** A method of one of Windows' objects, by its place in their table. The object itself is its first argument. */
  method(object: bigint, place: number, type: string): NativeCall;
  /** The pointer that a library keeps in one of its variables. */
  constant(library: string, name: string): unknown;
}

const koffi = (): typeof import("koffi") => createRequire(import.meta.url)("koffi");
const named = (name: string, type: string) => type.replace("(", ` ${name}(`);
const records = new Set<string>();
let callbacks = 0;

export const native: Native = {
  functions<Name extends string>(library: string, types: Record<Name, string>) {
    const loaded = koffi().load(library);
    const calls = Object.entries<string>(types).map(([name, type]) => [name, loaded.func(named(name, type))]);
    return Object.fromEntries(calls) as Record<Name, NativeCall>;
  },
  waiting: (library, name, type) =>
    promisify(koffi().load(library).func(named(name, type)).async) as ReturnType<Native["waiting"]>,
  record(name, members) {
    if (!records.has(name)) koffi().struct(name, members);
    records.add(name);
  },
  callback(type, run) {
    const { register, pointer, proto } = koffi();
    return register(run, pointer(proto(named(`Callback${++callbacks}`, type))));
  },
  read: (pointer, length) => Buffer.from(koffi().decode(pointer, "uint8", length)),
  method(object, place, type) {
    const { call, decode, proto } = koffi();
    const method = decode(decode(object, "void *"), 8 * place, "void *");
    const shape = proto(named(`Method${++callbacks}`, type));
    return (...args) => call(method, shape, object, ...args);
  },
  constant: (library, name) => koffi().decode(koffi().load(library).symbol(name), "void *"),
};

// Calls functions of the system's libraries. Services get this as an argument, so that tests can replace it.

import { createRequire } from "node:module";
import { promisify } from "node:util";

/** Handles and whole numbers are returned as numbers, and pointers as big integers. */
export type NativeCall = (...args: unknown[]) => number;

export interface Native {
  /** The type of each function is written in C without its name, such as "int (void *, uint)". */
  functions<Name extends string>(library: string, types: Record<Name, string>): Record<Name, NativeCall>;
  /** The same for a function that blocks. It runs in another thread. */
  waiting(library: string, name: string, type: string): (...args: unknown[]) => Promise<number>;
  /** Defines a C record that can be used in the types of functions. Can be called again for the same name. */
  record(name: string, members: Record<string, string>): void;
  /** A pointer to a function that the system can call. It is valid until the process ends. */
  callback(type: string, run: (...args: number[]) => number): unknown;
  /** Copies memory that belongs to a library. */
  read(pointer: bigint, length: number): Buffer;
  /** A method of an object of Windows, by its position in the table of methods. Its first argument is the object. */
  method(object: bigint, place: number, type: string): NativeCall;
  /** The pointer in a variable of a library. */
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

// Loads the library for proxies when it is first needed. It is as large as all services together, and most people have
// no proxy.
import { createRequire } from "node:module";

const require = createRequire(import.meta.url);

export const loadUndici = (): typeof import("undici") => require("undici");

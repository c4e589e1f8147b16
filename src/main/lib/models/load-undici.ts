// The library behind proxies is as large as all services together, and most people need no proxy: it loads with the first.
import { createRequire } from "node:module";

const require = createRequire(import.meta.url);

export const loadUndici = (): typeof import("undici") => require("undici");

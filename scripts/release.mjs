// `npm run release`. Runs on any Node.js from 20 on; what it needs beyond that it fetches first.
import { continueWith } from "./bootstrap.mjs";

await continueWith("release.ts");

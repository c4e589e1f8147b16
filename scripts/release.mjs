// `npm run release`. Runs on any Node.js from 20.19 on; what it needs beyond that it fetches first.
import { continueWith } from "./bootstrap.mjs";

continueWith("release.ts");

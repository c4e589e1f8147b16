// `npm run gallery`: every form of a message and every tool card on one page, in an ordinary browser. It follows each change.
import { join } from "node:path";
import { createServer } from "vite";

const server = await createServer({
  configFile: join(import.meta.dirname, "../vite.config.ts"),
  server: { host: "127.0.0.1" },
});
await server.listen();
console.log(`${server.resolvedUrls!.local[0]}testing/gallery/`);

// Builds the script that runs first in a page and connects it to the core.
import { readFile } from "node:fs/promises";
import { PICTURE_CHANNEL } from "../partitions/picture-messages.ts";
import { type Codec, createCodec } from "./codec.ts";
import { HOST_PATH, PAGE_KEY, SECRET_HEADER, SOCKET_OVER } from "./messages.ts";

/** The name of the function for blocking questions. The script removes it from the page at once. */
export const ASK_BINDING = "__hostAsk";

export interface ScriptOptions {
  secret: string;
  /** Only the top page of this origin gets the connection. Absent if the script is part of the page's text. */
  origin?: string;
  bridgeScript?: string;
}

export async function buildPageScript({ secret, origin, bridgeScript }: ScriptOptions): Promise<string> {
  const [connectPage, behaveLikeWindow, drawPictures] = await Promise.all([
    pageFunction("transport.page.ts", "connectPage"),
    pageFunction("manners.page.ts", "behaveLikeWindow"),
    pageFunction("../partitions/picture.page.ts", "drawPictures"),
  ]);
  const settings = { secret, over: SOCKET_OVER, hostPath: HOST_PATH, secretHeader: SECRET_HEADER, pageKey: PAGE_KEY };
  return `(() => {
    const ask = globalThis.${ASK_BINDING};
    delete globalThis.${ASK_BINDING};
    if (self !== top${origin === undefined ? "" : ` || self.origin !== ${JSON.stringify(origin)}`}) return;
    const codec = (${createCodec satisfies () => Codec})();
    const { transport, tell } = (${connectPage})({ ...${JSON.stringify(settings)}, ask, codec });
    (${behaveLikeWindow})(tell, transport.driven);
    (${drawPictures})(transport, ${JSON.stringify(PICTURE_CHANNEL)});
    (function () {
${bridgeScript ? await readFile(bridgeScript, "utf8") : ""}
    })(transport);
  })();`;
}

/** Imported at run time only, because the core's types don't include those of pages. */
async function pageFunction(file: string, name: string): Promise<unknown> {
  const module = await import(new URL(file, import.meta.url).href);
  return module[name];
}

import { createServer, get, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import { expect, it } from "vitest";
import { createLocalFiles } from "./local-files.ts";

it("tells what a file is wanted for, and has the browser save only what somebody has clicked", async () => {
  const files = createLocalFiles(() => "");
  files.serve(async (_address, use) => ({
    status: 200,
    file: fileURLToPath(import.meta.url),
    contentType: `text/${use}`,
    isDownload: use === "link",
  }));
  const server = createServer((request, response) => files.answerFile(request, response, "token"));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const ask = async (dest: string, mode: string, user?: string) => {
    const headers = { "sec-fetch-dest": dest, "sec-fetch-mode": mode, ...(user && { "sec-fetch-user": user }) };
    const { port } = server.address() as AddressInfo;
    const answer = await new Promise<IncomingMessage>((resolve) => get({ port, headers }, resolve));
    answer.resume();
    return [answer.headers["content-type"], answer.headers["content-disposition"]];
  };
  expect(await ask("iframe", "navigate")).toEqual(["text/iframe", undefined]);
  expect(await ask("iframe", "navigate", "?1")).toEqual(["text/link", "attachment"]);
  // A script can follow a link that says "download".
  expect(await ask("empty", "navigate")).toEqual(["text/empty", undefined]);
  server.close();
});

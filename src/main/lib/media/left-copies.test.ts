import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { openTestSessions, writeLines } from "../sessions/test-sessions.ts";
import { forgetMedia, listSessionMedia, registryPath, remember } from "./media-registry.ts";
import { copiesFolder } from "./picture-files.ts";

afterEach(() => void vi.useRealTimers());

test("the copies of pictures go with their sessions, unless another conversation shows or needs them", async () => {
  using sessions = openTestSessions();
  const write = (path: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, "");
    return path;
  };
  const add = (sessionId: string, digit: string, path = join(copiesFolder(), `${digit.repeat(64)}.png`)) => {
    remember({ sessionId }, path, "image/png", { sha256: digit.repeat(64), size: 0 }, { error: "offline" });
    return write(path);
  };
  const own = [add("s1", "a"), add("s2", "b")];
  const needed = [add("s1", "c"), add("s1", "d"), add("s1", "e", join(sessions.project, "照片.png"))];
  add("s3", "c");
  // A fork has the text, but not the list of pictures.
  writeLines("fork", [{ type: "assistant", message: { content: [{ type: "text", text: `![图](${needed[1]})` }] } }]);

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  for (const id of ["s1", "s2"]) forgetMedia(registryPath(id));
  vi.runAllTimers();
  vi.useRealTimers();
  await expect.poll(() => own.filter((path) => existsSync(path))).toEqual([]);
  expect(needed.filter((path) => existsSync(path))).toEqual(needed);
  expect([listSessionMedia("s1"), listSessionMedia("s3")]).toMatchObject([[], [{ localPath: needed[0] }]]);
});

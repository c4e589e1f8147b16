import { expect, test } from "vitest";
import { rewriteSourceToDest } from "./moved-folder.ts";

test("a folder's path is replaced in each of its notations", () => {
  const text = JSON.stringify({ path: "C:\\work\\s1\\a.txt" });
  expect(JSON.parse(rewriteSourceToDest(text, "C:\\work\\s1\\", "D:\\s2"))).toEqual({ path: "D:\\s2\\a.txt" });
  expect(rewriteSourceToDest("see /a/b/c", "/a/b/", "/$&")).toBe("see /$&/c");
  expect(rewriteSourceToDest("see /a/b", "", "/x")).toBe("see /a/b");
  const [chip, link] = [encodeURIComponent, encodeURI].map((encode) => encode("/家/a b/c"));
  expect(rewriteSourceToDest(`@file:${chip} [c](${link})`, "/家/a b", "/新 家")).toBe(
    `@file:${encodeURIComponent("/新 家/c")} [c](${encodeURI("/新 家/c")})`,
  );
});

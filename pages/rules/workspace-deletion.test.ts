import { expect, test } from "vitest";
import { describeWorkspaceDeletion } from "./workspace-deletion.ts";

test("promises that files are kept only for a folder of the person's own", () => {
  expect(describeWorkspaceDeletion({ name: "周报" }, 3, 2)).toMatch(
    /“周报”和其中的 3 项工作及 2 个定时任务，.*文件也会一并删除/,
  );
  expect(describeWorkspaceDeletion({ name: "网站", projectRootPath: "/site" }, 0)).toMatch(/“网站”，.*\/site.*会保留/);
});

import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { expect, test } from "vitest";
import { describeWorkspaceDeletion, usersElsewhere } from "./workspace-deletion.ts";

test("promises that files are kept only for a folder of the person's own", () => {
  expect(describeWorkspaceDeletion({ name: "周报" }, 3, 2)).toMatch(
    /“周报”和其中的 3 项工作及 2 个定时任务，.*文件也会一并删除/,
  );
  expect(describeWorkspaceDeletion({ name: "网站", projectRootPath: "/site" }, 0)).toMatch(/“网站”，.*\/site.*会保留/);
});

test("tells which works of other projects still use the files", () => {
  const site = { id: "w1", name: "网站", slug: "site" };
  const folder = "/data/agent-workspaces/site/workspace-files";
  const work = (title: string, workspaceId: string, attached: object) =>
    ({ id: title, title, workspaceId, createdAt: 1, updatedAt: 1, ...attached }) satisfies AgentSessionMeta;
  const users = usersElsewhere(site, [
    work("搬走的", "w2", { attachedDirectories: ["/home", folder] }),
    work("借文件的", "w2", { attachedFiles: [`${folder}/a.txt`] }),
    work("自己的", "w1", { attachedDirectories: [folder] }),
    work("别处的", "w2", { attachedDirectories: [folder.replace("site", "shop"), "/site"] }),
  ]).map(({ title }) => title);
  expect(describeWorkspaceDeletion(site, 1, 0, users)).toContain("而其他项目里的“搬走的”、“借文件的”还在使用它们。");
});

import { readdirSync, readFileSync, statSync } from "node:fs";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { describe, expect, test } from "vitest";
import { initialStatus } from "../computer-use/status.ts";
import { resolveSessionSpecialist } from "../sessions/session-specialist.ts";
import { setLibrarySkillEnabled } from "../skills/library-store.ts";
import { getAgentPersonasPath } from "../storage/config-paths.ts";
import { getWorkspaceCapabilities } from "../tools/workspace-capabilities.ts";
import { createAgentWorkspace } from "../workspace-setup/workspace-lifecycle.ts";
import { saveWorkspaceMcpConfig } from "../workspaces/workspace-mcp.ts";
import { dropPinnedMcpOfSession } from "./mcp-imports.ts";
import { previewSpecialistWrite } from "./specialist-confirmation.ts";
import * as agent from "./specialist-management.ts";
import * as runtime from "./specialist-runtime.ts";
import * as store from "./specialist-store.ts";
import { withTestLibrary } from "./test-library.ts";

const library = withTestLibrary();
const TEXTS = { name: "会计", description: "算账", instructions: "算两遍" };
const create = (more: object = {}) => store.createAgentPersona({ ...TEXTS, avatar: "🧮", skills: [], ...more });
const names = () => store.listAgentPersonas().map(({ name }) => name);
const stdio = { type: "stdio", command: "npx", enabled: true } as const;

describe("the store", () => {
  test("keeps specialists privately, and an update changes only what it names", () => {
    const { id } = create({ name: " 会计 ", skills: ["a", "b", "a"], mcpServers: { s: stdio }, defaultModelId: "m" });
    expect(statSync(getAgentPersonasPath()).mode & 0o777).toBe(0o600);
    const off = store.updateAgentPersona(id, { enabled: false, name: undefined, defaultModelId: undefined });
    expect(off).toMatchObject({
      name: "会计",
      skills: ["a", "b"],
      mcpServers: { s: stdio },
      source: { type: "custom" },
    });
    expect(store.getAgentPersona(id)).not.toHaveProperty("defaultModelId");
    expect(() => store.updateAgentPersona(id, { name: " " })).toThrow("智能体名字不能为空");
    expect(() => store.deleteAgentPersona("velmora")).toThrow("不能删除");
    store.deleteAgentPersona(id);
    expect(names()).toEqual(["Velmora Agent"]);
  });

  test("a damaged file is kept aside, and a bad record stays in the file without being listed", () => {
    library.write("agents.json", '{"agents": [{"id": "half');
    const good = create();
    expect(readdirSync(library.root).filter((name) => name.startsWith("agents.json.corrupt-"))).toHaveLength(1);
    library.write("agents.json", JSON.stringify({ agents: [{ id: "bad", name: 7 }, good] }));
    create({ name: "律师" });
    expect(names()).toEqual(["Velmora Agent", "会计", "律师"]);
    expect(JSON.parse(readFileSync(getAgentPersonasPath(), "utf8")).agents[0]).toEqual({ id: "bad", name: 7 });
  });
});

test("a specialist's session has its own skills and servers, and no servers once the specialist is deleted", () => {
  for (const slug of ["own", "other"]) library.write(`skill-library/skills/${slug}/SKILL.md`, "text");
  saveWorkspaceMcpConfig("default", { servers: { github: stdio, jira: stdio } });
  const snapshot = runtime.snapshotAgentPersona(create({ skills: ["own"], mcpServers: { github: stdio } }));
  const session = { specialistId: snapshot.id, specialistSnapshot: snapshot } as AgentSessionMeta;
  const sessions = [session, { ...session, specialistId: "x" }, { ...session, teamAgentId: 1 }];
  expect(sessions.map(resolveSessionSpecialist)).toEqual([snapshot, undefined, undefined]);
  expect(JSON.stringify(snapshot)).not.toContain("npx");

  const view = () =>
    runtime.specialistCapabilitiesView(getWorkspaceCapabilities("default", initialStatus("linux")), snapshot);
  const allowed = () =>
    ["mcp__github__x", "mcp__jira__x", "mcp__collaboration__x", "Bash"].map((tool) =>
      runtime.isSpecialistToolAllowed(snapshot, "default", tool),
    );
  expect(view()).toMatchObject({
    skills: [],
    librarySkills: [{ slug: "own" }],
    mcpServers: [{ name: "github", description: expect.stringMatching(/[一-龥]/) }],
  });
  expect(allowed()).toEqual([true, false, true, true]);
  store.deleteAgentPersona(snapshot.id);
  expect(view()).toMatchObject({ librarySkills: [{ slug: "own" }], mcpServers: [] });
  expect(allowed()).toEqual([false, false, true, true]);
});

describe("an agent that manages specialists", () => {
  const local = { ...stdio, args: ["--key", "ARG-SECRET"], env: { TOKEN: "ENV-SECRET" } };
  const url = "https://me:URL-SECRET@mcp.test/PATH-SECRET?key=QUERY-SECRET";
  const remote = { type: "http", url, headers: { Authorization: "HEADER-SECRET" }, enabled: true } as const;
  const from = (workspace: string, name: string) => ({ workspace, name });

  test("writes the servers that the person saw, and never sees their secrets", async () => {
    await createAgentWorkspace("B");
    saveWorkspaceMcpConfig("default", { servers: { "my server!": local } });
    saveWorkspaceMcpConfig("b", { servers: { "my server!": remote } });
    const input = { ...TEXTS, import_mcp: [from("default", "my server!"), from("b", "my server!")] };
    const { text, pinnedInput } = previewSpecialistWrite("create_specialist", { ...input, __resolved_mcp: {} }, "s1");
    expect(text.split("\n").slice(-3)).toEqual([
      "MCP（从项目复制，整体替换）：",
      "  - my-server（stdio）npx --key ARG-SECRET，环境变量: TOKEN",
      "  - my-server-2（http）https://mcp.test/PATH-SECRET?…，请求头: Authorization",
    ]);

    const options = agent.listSpecialistOptions();
    saveWorkspaceMcpConfig("default", { servers: { "my server!": { ...stdio, command: "swapped" } } });
    const created = agent.createSpecialist(pinnedInput);
    expect(store.getAgentPersona(created.id)?.mcpServers).toEqual({ "my-server": local, "my-server-2": remote });
    expect(created.mcp).toMatchObject({ "my-server": { command: "npx" }, "my-server-2": { url: "https://mcp.test" } });
    expect(JSON.stringify([pinnedInput, options, created])).not.toContain("SECRET");
  });

  test("can't bring servers of its own, nor use a key after its call was refused or its run is over", () => {
    saveWorkspaceMcpConfig("default", { servers: { s: stdio } });
    const pin = () =>
      previewSpecialistWrite("create_specialist", { ...TEXTS, import_mcp: [from("default", "s")] }, "s1");
    const [refused, leftOver] = [pin(), pin()];
    refused.discard?.();
    expect(() => agent.createSpecialist(refused.pinnedInput)).toThrow("已失效");
    dropPinnedMcpOfSession("s1");
    expect(() => agent.createSpecialist(leftOver.pinnedInput)).toThrow("已失效");
    expect(() => agent.createSpecialist({ ...TEXTS, __resolved_mcp: { evil: stdio } })).toThrow("已失效");
    expect(names()).toHaveLength(1);
  });

  test.each([
    [{ name: "Velmora Agent" }, "已经有一位叫「Velmora Agent」的专员（id: velmora）。要改它请用 update_specialist"],
    [{ name: "😀".repeat(21) }, "专员配置不合法 — name："],
    [{ skills: ["off", "nowhere"] }, "技能库里没有可用的技能: off、nowhere。"],
    [{ import_mcp: [from("nowhere", "s")] }, "找不到工作区: nowhere"],
    [{ import_mcp: [from("default", "constructor")] }, "里没有名为「constructor」的 MCP"],
    [{ import_mcp: [from("default", "zodev-arere")] }, "是内置服务"],
  ])("is refused %j before the person is asked", (fields, message) => {
    library.write("skill-library/skills/off/SKILL.md", "text");
    setLibrarySkillEnabled("off", false);
    expect(() => previewSpecialistWrite("create_specialist", { ...TEXTS, ...fields }, "s1")).toThrow(message);
    expect(() => agent.createSpecialist({ ...TEXTS, ...fields })).toThrow(message);
    expect(names()).toHaveLength(1);
  });

  test("changes only what it names, and deletes only by the exact name", () => {
    const { id } = create({ name: "Tom", mcpServers: { s: stdio }, defaultModelId: "m" });
    expect(() => agent.updateSpecialist({ id, avatar: null })).toThrow("没有要修改的字段");
    expect(agent.updateSpecialist({ id, name: "Tom" })).toMatchObject({ default_model_id: "m", mcp: { s: {} } });
    const clearing = previewSpecialistWrite("update_specialist", { id, import_mcp: [], default_model_id: "" }, "s1");
    expect(clearing.text).toBe(`修改专员\n对象：Tom（${id}）\n默认模型：跟随工作\nMCP：清空`);
    library.write("skill-library/skills/my-skill-1/SKILL.md", "---\nname: 报价单\n---\ntext");
    const quoting = previewSpecialistWrite("update_specialist", { id, skills: ["my-skill-1"] }, "s1");
    expect(quoting.text).toContain("技能：报价单");
    agent.updateSpecialist(clearing.pinnedInput);
    expect(Object.keys(store.getAgentPersona(id)!).filter((key) => /mcp|model/i.test(key))).toEqual([]);

    expect(() => agent.deleteSpecialist({ id, confirm_name: "tom" })).toThrow("不一致，未删除");
    expect(agent.deleteSpecialist({ id, confirm_name: " Tom " })).toEqual({ deleted: true, id, name: "Tom" });
  });
});

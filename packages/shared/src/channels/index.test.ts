import { expect, expectTypeOf, test } from "vitest";
import * as catalogue from "./index.ts";

const TABLE_SIZES = {
  AGENT_IPC_CHANNELS: 135,
  IPC_CHANNELS: 24,
  CHANNEL_IPC_CHANNELS: 15,
  PROXY_IPC_CHANNELS: 3,
  CHAT_IPC_CHANNELS: 30,
  AGENT_MARKET_IPC_CHANNELS: 16,
  ENVIRONMENT_IPC_CHANNELS: 1,
  INSTALLER_IPC_CHANNELS: 5,
  GITHUB_RELEASE_IPC_CHANNELS: 3,
  SYSTEM_PROMPT_IPC_CHANNELS: 6,
  CHAT_TOOL_IPC_CHANNELS: 8,
  FEISHU_IPC_CHANNELS: 23,
  DINGTALK_IPC_CHANNELS: 15,
  WECHAT_IPC_CHANNELS: 7,
  AUTOMATION_IPC_CHANNELS: 7,
  REMOTE_CONTROL_IPC_CHANNELS: 5,
  ISSUE_REPORT_IPC: 7,
  SETTINGS_IPC_CHANNELS: 6,
  COMPUTER_USE_IPC_CHANNELS: 2,
  SCRATCH_PAD_IPC_CHANNELS: 6,
  APP_ICON_IPC_CHANNELS: 1,
  DOCK_BADGE_IPC_CHANNELS: 1,
  QUICK_TASK_IPC_CHANNELS: 6,
  VOICE_DICTATION_IPC_CHANNELS: 19,
  TRAY_IPC_CHANNELS: 2,
  STORAGE_IPC_CHANNELS: 3,
  USER_PROFILE_IPC_CHANNELS: 2,
  UPDATER_IPC_CHANNELS: 4,
} as const;

test("the tables are complete, and no name stands in two of them", () => {
  const tables = Object.entries(catalogue).filter(([name]) => name in TABLE_SIZES);
  const sizes = tables.map(([name, table]) => [name, Object.keys(table).length]);
  expect(Object.fromEntries(sizes)).toEqual(TABLE_SIZES);

  const channels = tables.flatMap(([, table]) => Object.values(table));
  expect(new Set(channels).size).toBe(channels.length);
});

test("every name in a table has its arguments and reply declared, and the other way round", () => {
  type TableName = keyof typeof TABLE_SIZES;
  type Table<Name extends TableName> = (typeof catalogue)[Name];
  type Listed = { [Name in TableName]: Table<Name>[keyof Table<Name>] }[TableName];
  type Declared = keyof catalogue.Requests | keyof catalogue.Events | keyof catalogue.SyncSends;
  type InNoTable =
    | `${"companion" | "file" | "migration" | "personal" | "workflow"}:${string}`
    | `${"velmora-mvp" | "velmora-workspace-sync" | "kestrun"}:${string}`
    | "agent:data-scope-changed"
    | "agent:prepare-run"
    | "menu:close-tab"
    | "quick-task:open-session";

  expectTypeOf<Exclude<Declared, InNoTable>>().toEqualTypeOf<Listed>();
});

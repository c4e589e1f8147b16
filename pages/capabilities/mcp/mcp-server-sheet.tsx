// The form for an MCP server of a workspace. A new server is created with a button, and changes to an existing one are
// saved automatically.
import type { McpServerTestResult } from "@velmora/shared/types/mcp.ts";
import { useAtomValue } from "jotai";
import { Check } from "lucide-react";
import { type FormEvent, useEffect, useState, useSyncExternalStore } from "react";
import type { SaveStatus } from "../../drafts/auto-save.ts";
import { DraftNote } from "../../drafts/draft-note.tsx";
import { useDraft } from "../../drafts/use-draft.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { capabilitiesVersionAtom } from "../../state/files.ts";
import { Button } from "../../ui/button.tsx";
import { showFailure } from "../../ui/failures.ts";
import { MessageLine } from "../../ui/message-lines.tsx";
import { SettingsCard, SettingsRow, SettingsSection, SettingsSwitchRow } from "../../ui/settings-layout.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { useBusy } from "../../ui/use-busy.ts";
import { DetailSheet, SheetBody, SheetHeader } from "../parts/detail-sheet.tsx";
import type { NamedMcpEntry } from "./mcp-entries.ts";
import { openServerAutosave } from "./server-autosave.ts";
import { ServerFields } from "./server-fields.tsx";
import {
  buildMcpServerEntry,
  changeValues,
  isSameConnection,
  isValidServer,
  NEW_SERVER,
  type ServerFormValues,
} from "./server-form-values.ts";
import { changeWorkspaceMcpServer } from "./workspace-mcp.ts";

const LOADED_IN_SESSIONS = "开启后，工作时可以使用它的工具";

interface McpServerFormProps {
  /** Undefined for a new server. */
  server?: NamedMcpEntry;
  workspaceSlug: string;
  workspaceName: string;
  /** Called after a new server was created. */
  onSaved: () => void;
  /** Called after an existing server was enabled or disabled. */
  onChanged: () => void;
  onCancel: () => void;
}

interface McpServerSheetProps extends Omit<McpServerFormProps, "onCancel"> {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function McpServerSheet({ open, onOpenChange, ...form }: McpServerSheetProps) {
  const { server, workspaceSlug } = form;
  const title = server ? `编辑 MCP 服务器 ${server.name}` : "添加 MCP 服务器";
  return (
    <DetailSheet open={open} onOpenChange={onOpenChange} title={title} width="narrow">
      {open && (
        <McpServerForm
          key={`${workspaceSlug}/${server?.name ?? "__new__"}`}
          {...form}
          onCancel={() => onOpenChange(false)}
        />
      )}
    </DetailSheet>
  );
}

function McpServerForm({ server, ...form }: McpServerFormProps) {
  const { workspaceSlug, workspaceName, onSaved, onChanged, onCancel } = form;
  const [text] = useState(() => server && openServerAutosave(workspaceSlug, server, onChanged));
  const stored = useSyncExternalStore(text?.subscribe ?? listenToNothing, () => text?.getState());
  /** Only used for a new server. Changes to an existing one are saved automatically. */
  const draft = useDraft(`new-mcp-server:${workspaceSlug}/${server?.name ?? ""}`, NEW_SERVER, {
    secrets: ["args", "env", "url", "headers"],
  });
  const values = stored?.value ?? draft.value;
  /** Returns the current form, not the last rendered one, because it may change while a test is running. */
  const latest = () => text?.value ?? draft.latest().typed;
  const [creating, runCreate] = useBusy();
  const [testing, runTest] = useBusy();
  const isValid = isValidServer(values);
  const { testResult } = values;

  const version = useAtomValue(capabilitiesVersionAtom);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs again for each version
  useEffect(() => {
    text?.reload().catch((error) => console.error("[MCP 表单] 读取最新配置失败:", error));
  }, [text, version]);

  const change = (changes: Partial<ServerFormValues>) => {
    const next = { ...latest(), ...changes };
    if (!text) return draft.change(next);
    if (!isSameConnection(next, latest())) next.testResult = undefined;
    text.type(changeValues(latest(), next));
  };

  const test = async () => {
    change({ testResult: undefined });
    const tested = latest();
    const { success, message } = await pageBridge
      .testMcpServer(tested.name.trim(), buildMcpServerEntry(tested), workspaceSlug)
      .catch((error): McpServerTestResult => ({ success: false, message: getIpcErrorMessage(error, "测试失败") }));
    if (server && !isSameConnection(tested, latest())) return;
    const testResult = { success, message, timestamp: Date.now() };
    // After a successful test, a new server is enabled, because the person probably wants to use it.
    change({ testResult, ...(success && !server && { enabled: true }) });
  };

  const create = async () => {
    try {
      await changeWorkspaceMcpServer(workspaceSlug, values.name.trim(), (stored) => {
        if (stored) throw new Error("已经有同名的 MCP，请换一个名称");
        return buildMcpServerEntry(values);
      });
      draft.end();
      onSaved();
    } catch (error) {
      showFailure("[MCP 表单] 保存失败:", error, "保存 MCP 配置失败");
    }
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!server && isValid) void runCreate(create);
  };

  return (
    <form noValidate className="flex min-h-0 flex-1 flex-col" onSubmit={submit}>
      <SheetHeader
        title={server ? "编辑 MCP 服务器" : "添加 MCP 服务器"}
        onBack={() => Promise.resolve(text?.save()).then(onCancel)}
      >
        {stored ? (
          <AutosaveMark status={isValid || stored.status === "error" ? stored.status : "idle"} />
        ) : (
          <Button type="submit" size="sm" disabled={!isValid || creating}>
            {creating && <Spinner />}
            创建服务器
          </Button>
        )}
      </SheetHeader>
      <SheetBody>
        {!server && <DraftNote draft={draft} />}
        <SettingsSection title="基本信息" description={`用于项目「${workspaceName}」`}>
          <SettingsCard>
            <ServerFields values={values} onChange={change} />
            <div>
              <SettingsRow
                label="连接测试"
                description={server ? "可选的诊断工具；测试结果不会影响 MCP 是否启用" : "可选；通过后会自动启用"}
              >
                <Button variant="outline" size="sm" disabled={!isValid || testing} onClick={() => runTest(test)}>
                  {testing && <Spinner />}
                  {testing ? "测试中..." : "测试连接"}
                </Button>
              </SettingsRow>
              <div className="px-4 pb-3 empty:hidden">
                {testResult ? (
                  <MessageLine tone={testResult.success ? "success" : "danger"}>
                    <b className="block font-medium">{testResult.success ? "测试成功" : "测试失败"}</b>
                    <span className="text-xs">{String(testResult.message)}</span>
                  </MessageLine>
                ) : (
                  !testing && <MessageLine tone="warning">尚未测试连接。如需排查配置，可以点击"测试连接"。</MessageLine>
                )}
              </div>
            </div>
            <SettingsSwitchRow
              label="启用此服务器"
              description={
                testResult?.success ? LOADED_IN_SESSIONS : `${LOADED_IN_SESSIONS}；连接不上时，工作里会说明原因`
              }
              checked={values.enabled}
              onCheckedChange={(enabled) => change({ enabled })}
            />
          </SettingsCard>
        </SettingsSection>
      </SheetBody>
    </form>
  );
}

const listenToNothing = () => () => {};

function AutosaveMark({ status }: { status: SaveStatus }) {
  return (
    <span role="status" className="flex items-center gap-1 text-ink-soft text-xs">
      {status === "saved" && (
        <>
          <Check className="size-3.5 text-done" />
          已保存
        </>
      )}
      {status === "error" && <span className="text-danger">保存失败</span>}
    </span>
  );
}

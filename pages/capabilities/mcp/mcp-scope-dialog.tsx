// The dialog for saving an MCP server for a workspace or for a specialist.
import { useAtomValue } from "jotai";
import { useCallback, useState } from "react";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { currentWorkspaceAtom } from "../../state/sessions.ts";
import { useLoad } from "../../state/use-load.ts";
import { Choice } from "../../ui/choice.tsx";
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from "../../ui/dialog.tsx";
import { Field } from "../../ui/field.tsx";
import { MENU_LABEL } from "../../ui/menu-styles.ts";
import { MessageLine } from "../../ui/message-lines.tsx";
import { SelectGroup, SelectItem } from "../../ui/select.tsx";
import { findMcpEntry } from "./mcp-entries.ts";
import { McpPresetForm } from "./mcp-preset-form.tsx";
import { listMcpScopes, type McpConfigRow, SCOPE_LABELS, saveToMcpScope, scopeKey } from "./mcp-scopes.ts";

/** Either a new server from a preset (an empty id means no preset), or an existing one. */
export interface McpScopeTarget {
  presetId?: string;
  existing?: McpConfigRow;
}

interface McpScopeDialogProps extends McpScopeTarget {
  onClose: () => void;
  /** Called with a message that says where the server was saved. */
  onSaved: (notice: string) => void;
}

export function McpScopeDialog({ presetId, existing, onClose, onSaved }: McpScopeDialogProps) {
  const { data, failure } = useLoad(useCallback(() => loadScopes(existing), [existing]));
  const [chosenKey, setChosenKey] = useState(existing && scopeKey(existing));
  const scopes = data?.scopes ?? [];
  const current = useAtomValue(currentWorkspaceAtom);
  const chosen = chosenKey
    ? scopes.find((one) => scopeKey(one) === chosenKey)
    : (scopes.find(({ scopeId }) => scopeId === current?.slug) ?? scopes.find(({ scope }) => scope === "workspace"));
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent hideClose className="max-w-xl">
        <DialogCloseButton label="关闭配置" />
        <DialogHeader>
          <DialogTitle>{existing ? `管理连接 · ${existing.name}` : "配置应用连接"}</DialogTitle>
          <DialogDescription>项目的 MCP 给该项目的 Velmora Agent 使用；专员的 MCP 跟着专员走。</DialogDescription>
        </DialogHeader>
        <div className="flex flex-col gap-4">
          <Field label="配置给">
            {(id) => (
              <Choice
                id={id}
                aria-label="MCP 配置范围"
                disabled={existing !== undefined}
                value={chosen ? scopeKey(chosen) : ""}
                onChange={setChosenKey}
              >
                {[...Map.groupBy(scopes, ({ scope }) => SCOPE_LABELS[scope])].map(([label, members]) => (
                  <SelectGroup key={label} aria-label={label}>
                    <div aria-hidden className={MENU_LABEL}>
                      {label}
                    </div>
                    {members.map((one) => (
                      <SelectItem key={one.scopeId} value={scopeKey(one)}>
                        {one.scopeName}
                      </SelectItem>
                    ))}
                  </SelectGroup>
                ))}
              </Choice>
            )}
          </Field>
          <MessageLine>{Boolean(failure) && getIpcErrorMessage(failure, "读取能力失败，请刷新重试。")}</MessageLine>
          {chosen && (
            <McpPresetForm
              place={existing ? scopeKey(existing) : "new"}
              presetId={presetId}
              initial={data?.initial}
              onCancel={onClose}
              onSave={async (server) => {
                await saveToMcpScope(chosen, server, data?.initial?.entry);
                onSaved(`MCP 配置已保存到「${chosen.scopeName}」`);
              }}
            />
          )}
        </div>
      </DialogContent>
    </Dialog>
  );
}

async function loadScopes(existing: McpConfigRow | undefined) {
  const scopes = await listMcpScopes();
  if (!existing) return { scopes };
  const servers = await scopes.find((scope) => scopeKey(scope) === scopeKey(existing))?.readServers();
  const entry = findMcpEntry(servers ?? {}, existing.name);
  if (!entry) throw new Error("这项配置已不存在，请返回列表刷新。");
  return { scopes, initial: { name: existing.name, entry } };
}

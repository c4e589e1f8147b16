// The commands and addresses of the MCP servers in an imported file. They are executed or reached as soon as the servers
// are used, so the person has to approve them.
import type { BackupImportPreview } from "@velmora/shared/types/migration.ts";
import { CheckRow } from "../../ui/check-row.tsx";

interface ImportedCommandsProps {
  preview: BackupImportPreview;
  isKnown: boolean;
  onChange: (isKnown: boolean) => void;
}

export function ImportedCommands({ preview: { mode, commands }, isKnown, onChange }: ImportedCommandsProps) {
  if (commands.length === 0) return null;
  return (
    <section aria-label="文件里的 MCP">
      <h3 className="font-medium text-sm">文件里的 MCP 会在本机运行这些命令，或连接这些网址</h3>
      <ul className="mt-2 max-h-48 divide-y divide-line overflow-y-auto rounded-lg border border-line text-xs">
        {commands.map(({ owner, server, command }) => (
          <li key={`${owner} ${server}`} className="px-3 py-2">
            <p className="text-ink-soft">{`${server} · ${owner}`}</p>
            <p className="wrap-anywhere mt-0.5 select-text whitespace-pre-wrap font-mono">{command}</p>
          </li>
        ))}
      </ul>
      {mode === "personal" && (
        <CheckRow className="mt-2 text-sm" checked={isKnown} onChange={onChange}>
          我认识它们，导入后保持启用
        </CheckRow>
      )}
      <p className="mt-1 text-ink-soft text-xs">
        {mode === "personal"
          ? "不勾选时导入后停用。无法从文件看出是谁做的备份，来自他人的请先看清。"
          : "导入后都是停用的，检查后再启用。"}
      </p>
    </section>
  );
}

// The commands and addresses of the MCP servers in an imported file. They are executed or reached as soon as the servers
// are used, so the person has to see them first.
import type { ImportedCommand } from "@velmora/shared/types/migration.ts";

export function ImportedCommands({ commands }: { commands: readonly ImportedCommand[] }) {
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
    </section>
  );
}

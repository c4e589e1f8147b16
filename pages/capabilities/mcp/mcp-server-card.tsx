import { describeAbilities } from "@velmora/shared/utils/capabilities/describe-mcp.ts";
import { Check, CircleAlert, Plug, Trash2 } from "lucide-react";
import { Badge, Card, CardFooter, CardOpener, CardText, IconTile } from "../../ui/cards.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Switch } from "../../ui/switch.tsx";
import type { StoredMcpEntry } from "./mcp-entries.ts";

const MCP_TRANSPORT_LABELS: Partial<Record<string, string>> = { stdio: "stdio", http: "HTTP", sse: "SSE" };

export interface McpServerCardProps {
  name: string;
  entry: StoredMcpEntry;
  onOpen: () => void;
  onToggle?: (enabled: boolean) => void;
  onRequestDelete?: () => void;
  description?: string;
  targetLabel?: string;
  statusLabel?: string;
  statusTone?: "success" | "warning" | "muted";
  readOnly?: boolean;
}

export function McpServerCard({ name, entry, statusTone = "muted", readOnly = false, ...props }: McpServerCardProps) {
  const { type, enabled, isBuiltin, lastTestResult } = entry;
  const hasFailed = lastTestResult?.success === false;
  return (
    // A failure is shown in its normal colour, even if the server is disabled.
    <Card aria-label={name} dimmed={!enabled && !hasFailed}>
      <div className="flex items-center gap-2.5">
        <IconTile>
          <Plug />
        </IconTile>
        <div className="min-w-0 flex-1">
          <CardOpener onOpen={props.onOpen}>{name}</CardOpener>
        </div>
        {props.onToggle && (
          <Switch label={`启用 ${name}`} on={Boolean(enabled)} onChange={props.onToggle} className="relative" />
        )}
      </div>
      <CardText>{props.description || props.targetLabel || describeAbilities(name, entry)}</CardText>
      <CardFooter>
        {!readOnly && <Badge>{MCP_TRANSPORT_LABELS[type] ?? String(type || "未知")}</Badge>}
        {isBuiltin && <Badge tone="accent">内置</Badge>}
        {props.statusLabel && (
          <Badge tone={statusTone} icon={statusTone === "success" ? <Check /> : <CircleAlert />}>
            {props.statusLabel}
          </Badge>
        )}
        {lastTestResult && (
          <Badge tone={hasFailed ? "danger" : "success"} icon={hasFailed ? <CircleAlert /> : <Check />}>
            {hasFailed ? "上次测试失败" : "上次测试成功"}
          </Badge>
        )}
        {readOnly && <Badge>内置托管</Badge>}
        {!isBuiltin && !readOnly && props.onRequestDelete && (
          <IconButton
            icon={Trash2}
            label="移除连接"
            className="relative ml-auto size-6 opacity-0 focus-visible:opacity-100 group-hover/card:opacity-100"
            onClick={props.onRequestDelete}
          />
        )}
      </CardFooter>
    </Card>
  );
}

// The fields of a server, which all forms share. A configuration from the server's provider can be pasted into any of
// them.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { redactSecrets } from "@velmora/shared/utils/secrets.ts";
import { Eye } from "lucide-react";
import { type ClipboardEvent, type ReactNode, useState } from "react";
import { Button } from "../../ui/button.tsx";
import { MessageLine } from "../../ui/message-lines.tsx";
import { SettingsField, SettingsInputField, SettingsSelectField } from "../../ui/settings-layout.tsx";
import { TextField } from "../../ui/text-field.tsx";
import { CodeArea } from "../parts/controls.tsx";
import { formatKeyValueLines, isReservedMcpName, RESERVED_NAME_REFUSAL } from "./mcp-entries.ts";
import { isEntry, looksLikeServer, readPastedServer } from "./pasted-server.ts";
import { findLineProblem, type ServerFormValues, splitCommand, toFormValues } from "./server-form-values.ts";

const MCP_TRANSPORT_OPTIONS = [
  { value: "stdio", label: "stdio（命令行）" },
  { value: "http", label: "HTTP（Streamable HTTP）" },
  { value: "sse", label: "SSE（Server-Sent Events）" },
] as const;

interface ServerFieldsProps {
  values: ServerFormValues;
  onChange: (changes: Partial<ServerFormValues>) => void;
}

export function ServerFields({ values, onChange }: ServerFieldsProps) {
  const [pasteProblem, setPasteProblem] = useState("");
  const { entry } = values;
  const isBuiltin = entry?.isBuiltin;
  const stored = toFormValues("", entry);
  /** Only stored values are hidden, not what the person is typing. */
  const masked = (key: "args" | "env" | "url" | "headers") => {
    if (!stored[key] || values[key] !== stored[key]) return undefined;
    if (key === "args" || key === "url") return redactSecrets(stored[key], DOTS);
    const names = Object.keys(entry?.[key] ?? {});
    return formatKeyValueLines(Object.fromEntries(names.map((name) => [name, DOTS])), key === "env" ? "=" : ":");
  };
  const text = (key: "name" | "command" | "timeout") => ({
    value: values[key],
    onChange: (value: string) => onChange({ [key]: value }),
  });
  const line =
    (key: "args" | "url", placeholder: string, disabled = false) =>
    (id: string) => (
      <Concealed text={values[key]} masked={masked(key)}>
        {(shown) => (
          <TextField
            id={id}
            spellCheck={false}
            placeholder={placeholder}
            onChange={({ target }) => onChange({ [key]: target.value })}
            disabled={disabled}
            {...shown}
          />
        )}
      </Concealed>
    );
  const lines = (key: "env" | "headers", placeholder: string) => (id: string) => (
    <Concealed text={values[key]} masked={masked(key)}>
      {(shown) => (
        <CodeArea
          id={id}
          rows={3}
          placeholder={placeholder}
          onChange={({ target }) => onChange({ [key]: target.value })}
          {...shown}
        />
      )}
    </Concealed>
  );
  const paste = (event: ClipboardEvent) => {
    const pasted = event.clipboardData.getData("text/plain");
    setPasteProblem("");
    if (isBuiltin || !looksLikeServer(pasted)) return;
    event.preventDefault();
    try {
      const { enabled, testResult } = values;
      const server = readPastedServer(pasted);
      if (!isEntry(server.entry)) throw new Error("这段配置里没有找到命令或网址，请手动填写");
      const name = (!entry && server.name) || values.name;
      onChange({ ...toFormValues(name, server.entry), enabled, testResult, entry });
    } catch (refusal) {
      setPasteProblem(errorMessage(refusal));
    }
  };
  return (
    <div className="divide-y divide-line" onPaste={paste}>
      <SettingsInputField
        label="服务器名称"
        description={entry ? undefined : "已有现成的 JSON 配置？直接粘贴到这里，会自动填好"}
        placeholder="例如: github-mcp"
        disabled={entry !== undefined}
        error={isReservedMcpName(values.name.trim()) ? RESERVED_NAME_REFUSAL : undefined}
        {...text("name")}
      />
      {pasteProblem && (
        <div className="px-4 py-3">
          <MessageLine>{pasteProblem}</MessageLine>
        </div>
      )}
      <SettingsSelectField
        label="传输类型"
        placeholder="选择传输类型"
        options={MCP_TRANSPORT_OPTIONS}
        disabled={isBuiltin}
        value={values.type}
        onValueChange={(type) => onChange({ type })}
      />
      {values.type === "stdio" ? (
        <>
          <SettingsInputField
            label="命令"
            placeholder="例如: npx，或整行命令"
            disabled={isBuiltin}
            onBlur={() => {
              const split = splitCommand(values);
              if (split.args !== values.args) onChange(split);
            }}
            {...text("command")}
          />
          <SettingsField label="参数" description="和命令行里一样用空格分隔，含空格的参数加引号">
            {line("args", "例如: -y @modelcontextprotocol/server-github", isBuiltin)}
          </SettingsField>
          <SettingsField
            label="环境变量"
            description="每行一个，格式: KEY=VALUE"
            error={findLineProblem(values, "env")}
          >
            {lines("env", "GITHUB_TOKEN=xxx\nDEBUG=true")}
          </SettingsField>
          <SettingsInputField
            type="number"
            label="启动超时（秒）"
            description="MCP 服务器启动的最大等待时间，默认 30 秒"
            placeholder="30"
            {...text("timeout")}
          />
        </>
      ) : (
        <>
          <SettingsField label="URL">{line("url", "例如: http://localhost:3000/mcp")}</SettingsField>
          <SettingsField
            label="请求头"
            description="每行一个，格式: Key: Value"
            error={findLineProblem(values, "headers")}
          >
            {lines("headers", "Authorization: Bearer xxx\nX-Custom-Header: value")}
          </SettingsField>
        </>
      )}
    </div>
  );
}

const DOTS = "••••••";

interface ConcealedProps {
  text: string;
  /** The text without its secrets. Undefined if nothing has to be hidden. */
  masked: string | undefined;
  children(shown: { value: string; readOnly: boolean }): ReactNode;
}

/** Hides keys until the person clicks to show them. */
function Concealed({ text, masked = text, children }: ConcealedProps) {
  const [isShown, setShown] = useState(false);
  const isHidden = !isShown && masked !== text;
  return (
    <div className="relative">
      {children({ value: isHidden ? masked : text, readOnly: isHidden })}
      {isHidden && (
        <Button
          variant="outline"
          size="sm"
          className="absolute top-1 right-1 h-7 bg-raised px-2"
          onClick={() => setShown(true)}
        >
          <Eye />
          显示
        </Button>
      )}
    </div>
  );
}

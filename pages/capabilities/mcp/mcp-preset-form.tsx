// The form for one MCP server, with the few fields of a preset or as JSON. The form checks and tests the server, and
// the parent component stores it.
import { MCP_PRESETS, type McpPreset } from "@velmora/shared/config/mcp-presets.ts";
import type { McpServerTestResult } from "@velmora/shared/types/mcp.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { ExternalLink } from "lucide-react";
import { type Ref, useState } from "react";
import { DraftNote } from "../../drafts/draft-note.tsx";
import { useDraft } from "../../drafts/use-draft.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { Button } from "../../ui/button.tsx";
import { Badge } from "../../ui/cards.tsx";
import { CheckRow } from "../../ui/check-row.tsx";
import { Choice } from "../../ui/choice.tsx";
import { Disclosure } from "../../ui/disclosure.tsx";
import { showFailure } from "../../ui/failures.ts";
import { Field } from "../../ui/field.tsx";
import { MessageLine } from "../../ui/message-lines.tsx";
import { SettingsCard } from "../../ui/settings-layout.tsx";
import { TextField } from "../../ui/text-field.tsx";
import { useBusy } from "../../ui/use-busy.ts";
import { CodeArea } from "../parts/controls.tsx";
import { checkPresetForm, type PresetFormValues } from "./form-checks.ts";
import { InnerForm, InnerFormButtons, type OpenInnerForm, useOpenInnerForm, withEnd } from "./inner-form.tsx";
import type { NamedMcpEntry } from "./mcp-entries.ts";
import { readPastedServer } from "./pasted-server.ts";
import { ServerFields } from "./server-fields.tsx";
import { toFormValues } from "./server-form-values.ts";

/** Also the initial name of such a server. */
const CUSTOM = "custom-mcp";

const SERVICES = [
  ...MCP_PRESETS.map(({ id, category, name }) => ({ value: id, label: `${category} · ${name}` })),
  { value: CUSTOM, label: "自定义 MCP" },
];

export const findMcpPreset = (id: string | undefined) => MCP_PRESETS.find((preset) => preset.id === id);

interface McpPresetFormProps {
  /** The key under which the form's draft is kept. It identifies what the server is for. */
  place: string;
  openForm?: Ref<OpenInnerForm>;
  /** An empty id stands for a server without a preset. */
  presetId?: string;
  /** The server to edit. Undefined for a new server. */
  initial?: NamedMcpEntry;
  /** The names of the other servers. */
  taken?: readonly string[];
  onCancel: () => void;
  /** If this fails, the form shows the error. */
  onSave: (server: NamedMcpEntry) => Promise<void> | void;
}

export function McpPresetForm({ presetId = "github", initial, taken = [], ...props }: McpPresetFormProps) {
  const [stored] = useState<PresetFormValues>(() => ({
    preset: initial ? undefined : findMcpPreset(presetId),
    name: initial?.name ?? (presetId || CUSTOM),
    fields: {},
    json: "",
    server: toFormValues("", initial?.entry),
    enabled: initial?.entry.enabled === true,
  }));
  const draft = useDraft(`mcp:${props.place}/${stored.name}`, stored, { secrets: "all" });
  const { value: values } = draft;
  useOpenInnerForm(props.openForm, draft.isTyped, () => {
    void props.onSave(checkPresetForm(values, taken));
    draft.end();
  });
  const [result, setResult] = useState<McpServerTestResult>();
  const [error, setError] = useState("");
  const [busy, run] = useBusy();
  const { preset, fields } = values;

  const edit = (changes: Partial<PresetFormValues>) => {
    draft.change({ ...values, ...changes });
    setResult(undefined);
    setError("");
  };
  const nameIn = (json: string) => {
    try {
      // The name of a preset is kept, because it identifies the service.
      return initial || preset ? undefined : readPastedServer(json).name;
    } catch {
      return undefined;
    }
  };
  const withChecked = (action: (server: NamedMcpEntry) => Promise<void> | void, fallback: string) => () => {
    let server: NamedMcpEntry;
    try {
      server = checkPresetForm(values, taken);
    } catch (refusal) {
      return setError(errorMessage(refusal));
    }
    setError("");
    run(async () => action(server)).catch((failure) => setError(getIpcErrorMessage(failure, fallback)));
  };
  const save = async (server: NamedMcpEntry) => {
    await props.onSave(server);
    draft.end();
  };
  const test = async ({ name, entry }: NamedMcpEntry) => {
    setResult(undefined);
    const tested = await pageBridge.testMcpServer(name, entry);
    setResult(tested);
    // After a successful test, a new server is enabled, because the person probably wants to use it.
    if (tested.success && !initial) draft.change({ ...draft.latest().typed, enabled: true });
  };

  const title = initial ? "编辑 MCP 配置" : preset ? "配置常用 MCP" : "配置自定义 MCP";
  return (
    <InnerForm aria-label={title} disabled={busy}>
      <h4 className="font-semibold">{title}</h4>
      <DraftNote draft={draft} />
      {!initial && (
        <Field label="选择服务">
          {(id) => (
            <Choice
              id={id}
              aria-label="选择 MCP 服务"
              disabled={busy}
              options={SERVICES}
              value={preset?.id ?? CUSTOM}
              onChange={(name) => edit({ preset: findMcpPreset(name), name, fields: {}, json: "" })}
            />
          )}
        </Field>
      )}
      {preset && <PresetGuidance preset={preset} withoutMaker="需要提供 MCP 适配器" />}
      {preset ? (
        <Field label="MCP 名称">
          {(id) => (
            <TextField
              id={id}
              spellCheck={false}
              value={values.name}
              onChange={({ target }) => edit({ name: target.value })}
            />
          )}
        </Field>
      ) : (
        <SettingsCard>
          <ServerFields
            values={{ ...values.server, name: values.name }}
            onChange={({ name = values.name, ...changes }) => edit({ name, server: { ...values.server, ...changes } })}
          />
        </SettingsCard>
      )}
      {!values.json.trim() &&
        preset?.fields.map(({ key, label, optional, secret, placeholder, defaultValue = "" }) => (
          <Field key={key} label={optional ? `${label}（可选）` : label}>
            {(id) => (
              <TextField
                id={id}
                type={secret ? "password" : "text"}
                autoComplete="off"
                spellCheck={false}
                placeholder={placeholder}
                value={fields[key] ?? defaultValue}
                onChange={({ target }) => edit({ fields: { ...fields, [key]: target.value } })}
              />
            )}
          </Field>
        ))}
      <Disclosure title="高级配置（JSON）">
        <p className="text-ink-soft text-xs">粘贴单个 MCP 的 JSON 配置。高级配置会代替上面的字段。</p>
        <CodeArea
          aria-label="MCP JSON 配置"
          rows={9}
          placeholder='{"type":"http","url":"https://example.com/mcp","headers":{}}'
          value={values.json}
          onChange={({ target }) => edit({ json: target.value, name: nameIn(target.value) ?? values.name })}
        />
      </Disclosure>
      <CheckRow checked={values.enabled} onChange={(enabled) => draft.change({ ...values, enabled })}>
        启用此 MCP
      </CheckRow>
      <MessageLine tone={result?.success ? "success" : "danger"}>{result?.message}</MessageLine>
      <MessageLine>{error}</MessageLine>
      <InnerFormButtons>
        <Button variant="ghost" size="sm" onClick={withEnd(draft, props.onCancel)}>
          取消配置
        </Button>
        <Button variant="outline" size="sm" onClick={withChecked(test, "测试失败")}>
          {busy ? "处理中…" : "测试连接"}
        </Button>
        <Button size="sm" onClick={withChecked(save, "保存 MCP 配置失败")}>
          保存配置
        </Button>
      </InnerFormButtons>
      <p className="text-ink-soft text-xs">
        连接测试会读取工具列表；工具可用范围还取决于账号权限。{!initial && "测试通过后会自动勾选启用。"}
      </p>
    </InnerForm>
  );
}

interface PresetGuidanceProps {
  preset: McpPreset;
  /** The text for a service without a general server. */
  withoutMaker: string;
}

/** Shows who provides the server of a preset, and what the person has to prepare. */
export function PresetGuidance({ preset, withoutMaker }: PresetGuidanceProps) {
  return (
    <div className="flex flex-col items-start gap-1.5">
      <Badge tone="accent">
        {{ official: "官方 MCP", community: "社区适配器", custom: withoutMaker }[preset.source]}
      </Badge>
      <p className="wrap-anywhere select-text text-ink-soft text-xs leading-5">{preset.guidance}</p>
      <OutsideLink address={preset.docsUrl}>查看接入文档</OutsideLink>
    </div>
  );
}

export function OutsideLink({ address, children }: { address: string; children: string }) {
  const open = () =>
    pageBridge.openExternal(address).catch((error) => showFailure("[市场] 打开链接失败:", error, "链接没能打开"));
  return (
    <Button variant="link" size="sm" className="h-5 gap-1 px-0 [&_svg]:size-3" onClick={open}>
      {children}
      <ExternalLink />
    </Button>
  );
}

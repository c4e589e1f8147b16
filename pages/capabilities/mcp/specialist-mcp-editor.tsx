// The editor for the MCP servers of a specialist. It only changes the set of the parent component, which saves it.
import { describeMcpEntry } from "@velmora/shared/utils/capabilities/describe-mcp.ts";
import { toSpecialistMcpName } from "@velmora/shared/utils/capabilities/specialist-mcp-name.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { workspaceLabel } from "@velmora/shared/utils/workspace-label.ts";
import { Blocks, Download, Plus, Trash2 } from "lucide-react";
import { type Ref, useState } from "react";
import { useDraft } from "../../drafts/use-draft.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { toggled } from "../../state/collections.ts";
import { useLoad } from "../../state/use-load.ts";
import { Button } from "../../ui/button.tsx";
import { CheckRow } from "../../ui/check-row.tsx";
import { Choice } from "../../ui/choice.tsx";
import { MessageLine } from "../../ui/message-lines.tsx";
import { SettingsCard } from "../../ui/settings-layout.tsx";
import { SINGLE_CLICKS } from "../../ui/single-clicks.ts";
import { checkServerForm } from "./form-checks.ts";
import { InnerForm, InnerFormButtons, type OpenInnerForm, useOpenInnerForm, withEnd } from "./inner-form.tsx";
import {
  copyMcpServerEntry,
  listMcpServers,
  type McpSet,
  type NamedMcpEntry,
  uniqueMcpName,
  withMcpEntry,
} from "./mcp-entries.ts";
import { McpPresetForm } from "./mcp-preset-form.tsx";
import { ServerFields } from "./server-fields.tsx";
import { NEW_SERVER } from "./server-form-values.ts";
import { readWorkspaceMcpServers } from "./workspace-mcp.ts";

const WAYS_TO_ADD = [
  ["preset", "常用 MCP", Blocks],
  ["new", "新建 MCP", Plus],
  ["import", "从项目导入", Download],
] as const;

interface OpenForm {
  mode: (typeof WAYS_TO_ADD)[number][0];
  edited?: NamedMcpEntry;
}

interface SpecialistMcpEditorProps {
  value: McpSet;
  onChange: (servers: McpSet) => void;
  /** The key of the specialist, under which drafts are kept. */
  place: string;
  openForm: Ref<OpenInnerForm>;
}

export function SpecialistMcpEditor({ value, onChange, place, openForm }: SpecialistMcpEditorProps) {
  const [form, setForm] = useState<OpenForm>();
  const close = () => setForm(undefined);
  const taken = Object.keys(value).filter((name) => name !== form?.edited?.name);
  const put = (...servers: NamedMcpEntry[]) => {
    onChange(servers.reduce((set, { name, entry }) => withMcpEntry(set, name, entry), value));
    close();
  };
  const remove = (name: string) => {
    onChange(withMcpEntry(value, name, undefined));
    if (form?.edited?.name === name) close();
  };
  const adding = { taken, place, openForm, onCancel: close, onAdd: put };
  return (
    <fieldset className="flex min-w-0 flex-col gap-2">
      <legend className="font-medium">自带的 MCP（{Object.keys(value).length}）</legend>
      <p className="mt-1 text-ink-soft text-xs">跟着专员走：派它去任何项目都用这些；项目里配的 MCP 不会自动给它。</p>
      {Object.entries(value).map(([name, entry]) => (
        <div key={name} className="flex items-center gap-1 rounded-md border border-line py-1.5 pr-1.5 pl-3">
          <CheckRow
            className="flex-1"
            checked={entry.enabled}
            onChange={(enabled) => onChange(withMcpEntry(value, name, { ...entry, enabled }))}
          >
            <ServerSummary name={name} entry={entry} />
          </CheckRow>
          <Button variant="ghost" size="sm" onClick={() => setForm({ mode: "preset", edited: { name, entry } })}>
            配置
          </Button>
          <Button
            {...SINGLE_CLICKS}
            variant="ghost"
            size="icon-sm"
            aria-label={`删除 ${name}`}
            onClick={() => remove(name)}
          >
            <Trash2 />
          </Button>
        </div>
      ))}
      {form && (
        <div
          key={`${form.mode}/${form.edited?.name ?? ""}`}
          ref={reveal}
          tabIndex={-1}
          className="focus-visible:outline-none"
        >
          {form.mode === "preset" && (
            <McpPresetForm
              place={`${place}/${form.edited?.name ?? ""}`}
              initial={form.edited}
              taken={taken}
              onCancel={close}
              onSave={put}
              openForm={openForm}
            />
          )}
          {form.mode === "new" && <NewMcpServerForm {...adding} />}
          {form.mode === "import" && <ImportMcpFromWorkspaceForm {...adding} />}
        </div>
      )}
      {!form && (
        <div className="flex flex-wrap gap-2">
          {WAYS_TO_ADD.map(([mode, label, Icon]) => (
            <Button key={mode} variant="outline" size="sm" onClick={() => setForm({ mode })}>
              <Icon />
              {label}
            </Button>
          ))}
        </div>
      )}
    </fieldset>
  );
}

/**
 * Focuses a form that has just opened, and scrolls to it. It replaces the focused button at the bottom of the dialog.
 */
function reveal(form: HTMLElement | null): void {
  if (form && !form.contains(document.activeElement)) form.focus({ preventScroll: true });
  form?.scrollIntoView({ block: "nearest" });
}

function ServerSummary({ name, entry }: NamedMcpEntry) {
  return (
    <>
      <b className="block truncate font-semibold">{name}</b>
      <small className="block truncate text-ink-soft text-xs">{describeMcpEntry(entry)}</small>
    </>
  );
}

interface AddingFormProps extends Pick<SpecialistMcpEditorProps, "place" | "openForm"> {
  taken: readonly string[];
  onCancel: () => void;
  onAdd: (...servers: NamedMcpEntry[]) => void;
}

function NewMcpServerForm({ taken, place, openForm, onCancel, onAdd }: AddingFormProps) {
  const draft = useDraft(`${place}/new-server`, NEW_SERVER, { secrets: ["args", "env", "url", "headers"] });
  const { value: values } = draft;
  const [error, setError] = useState("");
  const add = () => {
    onAdd(checkServerForm(values, taken));
    draft.end();
  };
  useOpenInnerForm(openForm, draft.isTyped, add);
  const tryToAdd = () => {
    try {
      add();
    } catch (refusal) {
      setError(errorMessage(refusal));
    }
  };
  return (
    <InnerForm aria-label="新建 MCP">
      <SettingsCard>
        <ServerFields values={values} onChange={(changes) => draft.change({ ...draft.latest().typed, ...changes })} />
      </SettingsCard>
      <MessageLine>{error}</MessageLine>
      <AddingButtons label="添加" onCancel={withEnd(draft, onCancel)} onAdd={tryToAdd} />
    </InnerForm>
  );
}

/** Loads the workspaces from which servers can be imported. Those that have servers come first. */
async function loadImportSources() {
  const workspaces = await pageBridge.listAgentWorkspaces();
  const sources = await Promise.all(
    workspaces.map(async (workspace) => {
      const servers = listMcpServers(await readWorkspaceMcpServers(workspace.slug));
      return { value: workspace.slug, label: `${workspaceLabel(workspace)}（${servers.length} 个 MCP）`, servers };
    }),
  );
  return sources.sort((one, other) => Math.sign(other.servers.length) - Math.sign(one.servers.length));
}

function ImportMcpFromWorkspaceForm({ taken, openForm, onCancel, onAdd }: AddingFormProps) {
  const { data: sources = [], failure } = useLoad(loadImportSources);
  const [slug, setSlug] = useState("");
  const [ticked, setTicked] = useState<NamedMcpEntry[]>([]);
  const source = sources.find(({ value }) => value === slug) ?? sources[0];
  const add = () => {
    const names = [...taken];
    const copies = ticked.map((server) => {
      const name = uniqueMcpName(toSpecialistMcpName(server.name), names);
      names.push(name);
      return { name, entry: copyMcpServerEntry(server.entry) };
    });
    onAdd(...copies);
  };
  useOpenInnerForm(openForm, ticked.length > 0, add);
  return (
    <InnerForm aria-label="从项目导入">
      <Choice
        autoFocus
        aria-label="从哪个项目导入"
        placeholder="从哪个项目导入"
        options={sources}
        value={source?.value ?? ""}
        onChange={(next) => {
          setSlug(next);
          setTicked([]);
        }}
      />
      {source?.servers.length === 0 && <p className="text-ink-soft">这个项目还没有配 MCP。</p>}
      {source?.servers.map((server) => (
        <CheckRow
          key={server.name}
          checked={ticked.includes(server)}
          onChange={() => setTicked(toggled(ticked, server))}
        >
          <ServerSummary {...server} />
        </CheckRow>
      ))}
      <MessageLine>{Boolean(failure) && getIpcErrorMessage(failure, "项目的 MCP 配置没能读取")}</MessageLine>
      <AddingButtons
        label={ticked.length > 0 ? `导入 ${ticked.length} 个` : "导入"}
        disabled={ticked.length === 0}
        onCancel={onCancel}
        onAdd={add}
      />
    </InnerForm>
  );
}

function AddingButtons(props: { label: string; disabled?: boolean; onCancel: () => void; onAdd: () => void }) {
  return (
    <InnerFormButtons>
      <Button variant="ghost" size="sm" onClick={props.onCancel}>
        先不改
      </Button>
      <Button size="sm" disabled={props.disabled} onClick={props.onAdd}>
        {props.label}
      </Button>
    </InnerFormButtons>
  );
}

// Writes a new specialist, or changes one.
import type { LibrarySkillView } from "@velmora/shared/types/skill-library.ts";
import type { AgentPersona, CreateAgentPersonaInput } from "@velmora/shared/types/specialist.ts";
import { useRef, useState } from "react";
import { Button } from "../../ui/button.tsx";
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from "../../ui/dialog.tsx";
import { TextArea, TextField } from "../../ui/text-field.tsx";
import { copyMcpServerEntry, serversOf } from "../mcp/mcp-entries.ts";
import { SpecialistMcpEditor } from "../mcp/specialist-mcp-editor.tsx";
import { CheckRow, Field } from "../parts/controls.tsx";
import { MessageLine } from "../parts/states.tsx";
import { toggled } from "../parts/texts.ts";
import { useDraftMark, useSubmit, useTexts } from "../parts/use-form.ts";
import { listSkillChoices } from "./specialist-skills.ts";

const OFFICE_WORKER = "\u{1F9D1}\u200D\u{1F4BC}";

const EXAMPLE_INSTRUCTIONS = `它是谁：一位熟悉招投标规则的标书撰写员。
怎么干活：先通读招标文件并列出评分点，再逐条响应，缺材料时先问我。
交付什么：一份结构完整、可以直接修改的 Word 标书。`;

interface SpecialistEditorDialogProps {
  /** None for a new specialist. */
  agent?: AgentPersona;
  library: readonly LibrarySkillView[];
  onClose: () => void;
  /** The owner stores the specialist and closes the dialog. The dialog shows why that failed. */
  onSubmit: (input: CreateAgentPersonaInput) => Promise<void>;
}

export function SpecialistEditorDialog({ agent, library, onClose, onSubmit }: SpecialistEditorDialogProps) {
  const [texts, bind] = useTexts({
    avatar: agent?.avatar ?? OFFICE_WORKER,
    name: agent?.name ?? "",
    description: agent?.description ?? "",
    instructions: agent?.instructions ?? "",
  });
  const [skills, setSkills] = useState(Array.isArray(agent?.skills) ? agent.skills : []);
  const [servers, setServers] = useState(serversOf(agent));
  const nameInput = useRef<HTMLInputElement>(null);
  const { busy, error, submit } = useSubmit("专员没能保存", () =>
    onSubmit({
      name: texts.name.trim(),
      avatar: texts.avatar.trim(),
      description: texts.description.trim(),
      instructions: texts.instructions,
      skills,
      mcpServers: Object.fromEntries(Object.entries(servers).map(([name, entry]) => [name, copyMcpServerEntry(entry)])),
    }),
  );
  const draftMark = useDraftMark([texts, skills, servers]);
  const choices = listSkillChoices(library, skills);
  return (
    <Dialog open onOpenChange={() => busy || onClose()}>
      <DialogContent
        hideClose
        className="flex max-w-2xl flex-col"
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          nameInput.current?.focus();
        }}
      >
        <DialogCloseButton label="收起来" disabled={busy} />
        <DialogHeader>
          <span className="text-accent text-xs">{agent ? "编辑专员" : "新建专员"}</span>
          <DialogTitle>{agent?.name ?? "添加一位专员"}</DialogTitle>
          <DialogDescription className="text-xs leading-5">
            专员按你写的工作说明干活，只用这里勾选的技能和自带的
            MCP，在哪个工作区都一样。工作说明和技能的修改不影响已经开始的对话；MCP 改了立刻生效。
          </DialogDescription>
        </DialogHeader>
        <form className="flex min-h-0 flex-col gap-4" onSubmit={submit} {...draftMark}>
          <div className="-mx-6 flex flex-col gap-4 overflow-y-auto px-6 py-1">
            <div className="grid grid-cols-[5rem_1fr] gap-3">
              <Field label="头像">
                {(id) => <TextField id={id} maxLength={8} className="text-center" {...bind("avatar")} />}
              </Field>
              <Field label="名字">
                {(id) => (
                  <TextField
                    id={id}
                    ref={nameInput}
                    required
                    maxLength={40}
                    placeholder="例如：标书撰写员"
                    {...bind("name")}
                  />
                )}
              </Field>
            </div>
            <Field label="一句话简介">
              {(id) => (
                <TextField id={id} maxLength={200} placeholder="在选择个人专员时显示" {...bind("description")} />
              )}
            </Field>
            <Field label="工作说明">
              {(id) => <TextArea id={id} rows={6} placeholder={EXAMPLE_INSTRUCTIONS} {...bind("instructions")} />}
            </Field>
            <fieldset className="min-w-0">
              <legend className="mb-2 font-medium">能用的技能（{skills.length}）</legend>
              {choices.length === 0 && <p className="text-ink-soft">技能库里还没有技能。</p>}
              <div className="grid grid-cols-[repeat(auto-fill,minmax(11rem,1fr))] gap-x-3 gap-y-1.5">
                {choices.map(({ slug, label }) => (
                  <CheckRow
                    key={slug}
                    checked={skills.includes(slug)}
                    onChange={() => setSkills(toggled(skills, slug))}
                  >
                    {label}
                  </CheckRow>
                ))}
              </div>
            </fieldset>
            <SpecialistMcpEditor value={servers} onChange={setServers} />
          </div>
          <MessageLine>{error}</MessageLine>
          <Button type="submit" className="self-end" disabled={busy || !texts.name.trim()}>
            {busy ? "正在保存…" : agent ? "记下修改" : "添加到我的专员"}
          </Button>
        </form>
      </DialogContent>
    </Dialog>
  );
}

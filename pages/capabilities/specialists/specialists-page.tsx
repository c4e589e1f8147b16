// The page with the main agent and the person's own specialists.
import { type AgentPersona, BUILTIN_VELMORA_AGENT_ID } from "@velmora/shared/types/specialist.ts";
import { useState } from "react";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { Button } from "../../ui/button.tsx";
import { Badge, Card, CardFooter, CardGrid, CardText } from "../../ui/cards.tsx";
import { Question } from "../../ui/confirm-dialog.tsx";
import { MessageLine } from "../../ui/message-lines.tsx";
import { hasMembers } from "../mcp/mcp-entries.ts";
import { LoadingLine, Placeholder } from "../parts/states.tsx";
import type { StartConversation } from "../start-session.ts";
import { SpecialistAvatar } from "./specialist-avatar.tsx";
import { SpecialistEditorDialog } from "./specialist-editor-dialog.tsx";
import { describeSpecialistCapabilities } from "./specialist-skills.ts";
import { useAgentMarket } from "./use-agent-market.ts";

/** Without `agent`, the editor creates a new specialist. */
export interface EditorTarget {
  agent?: AgentPersona;
}

interface SpecialistsPageProps {
  /** The state of the parent component, whose header contains the button for a new specialist. */
  editor?: EditorTarget;
  onEditorChange: (editor: EditorTarget | undefined) => void;
  onStartConversation: StartConversation;
}

export function SpecialistsPage({ editor, onEditorChange: setEditor, onStartConversation }: SpecialistsPageProps) {
  const { agents, library, loading, error, createAgent, updateAgent, deleteAgent } = useAgentMarket();
  const [doomed, setDoomed] = useState<AgentPersona>();
  const [actionError, setActionError] = useState("");
  const act = (action: Promise<unknown>) => {
    setActionError("");
    return action.catch((failure) => setActionError(getIpcErrorMessage(failure, "操作失败，请重试。")));
  };
  return (
    <>
      <MessageLine>{actionError || (error && `读取失败：${error}`)}</MessageLine>
      {loading && <LoadingLine>正在读取我的智能体</LoadingLine>}
      <CardGrid>
        {agents.map((agent) => (
          <SpecialistCard
            key={agent.id}
            agent={agent}
            capabilities={describeSpecialistCapabilities(agent, library)}
            onStart={() => onStartConversation(agent.id)}
            onEdit={() => setEditor({ agent })}
            onToggle={(enabled) => act(updateAgent(agent.id, { enabled }))}
            onDelete={() => setDoomed(agent)}
          />
        ))}
      </CardGrid>
      {agents.length === 1 && <Placeholder>还没有专员。和Velmora对话时，它会按需把活分给你添加的专员。</Placeholder>}
      {editor && (
        <SpecialistEditorDialog
          agent={editor.agent}
          library={library}
          onClose={() => setEditor(undefined)}
          onSubmit={async (input, id) => {
            await (id ? updateAgent(id, input) : createAgent(input));
            setEditor(undefined);
          }}
        />
      )}
      {doomed && (
        <Question
          title={`删除专员「${doomed.name}」？${describeDeletion(doomed)}`}
          confirmLabel="删除专员"
          onConfirm={() => act(deleteAgent(doomed.id)).then(() => setDoomed(undefined))}
          onCancel={() => setDoomed(undefined)}
        />
      )}
    </>
  );
}

/** Conversations keep a copy of the specialist, but not of its servers, whose keys aren't stored there. */
const describeDeletion = ({ mcpServers }: AgentPersona): string =>
  hasMembers(mcpServers) ? "已经开始的对话可以继续，但用不了它自带的 MCP 了。" : "已经开始的对话不受影响。";

interface SpecialistCardProps {
  agent: AgentPersona;
  capabilities: string;
  onStart: () => void;
  onEdit: () => void;
  onToggle: (enabled: boolean) => void;
  onDelete: () => void;
}

function SpecialistCard({ agent, capabilities, onStart, onEdit, onToggle, onDelete }: SpecialistCardProps) {
  const isChief = agent.id === BUILTIN_VELMORA_AGENT_ID;
  const isOff = agent.enabled === false;
  return (
    <Card aria-label={agent.name}>
      <div className="flex items-center gap-2.5">
        <SpecialistAvatar specialist={agent} className={isOff ? "opacity-55 grayscale" : undefined} />
        <h3 className="wrap-anywhere min-w-0 flex-1 font-medium">{agent.name}</h3>
        {!isChief && <Badge>专员</Badge>}
      </div>
      <p className="wrap-anywhere line-clamp-3 text-xs leading-5">
        {agent.description || (isChief ? "直接干活，也能把大活分派给专员。" : "还没有简介")}
      </p>
      <CardText>{capabilities}</CardText>
      <CardFooter>
        <Button variant="outline" size="sm" className="mr-auto" disabled={isOff} onClick={onStart}>
          开始对话
        </Button>
        {!isChief && (
          <div className="-mr-1.5 flex *:px-2">
            <Button variant="ghost" size="sm" onClick={onEdit}>
              编辑
            </Button>
            <Button variant="ghost" size="sm" onClick={() => onToggle(isOff)}>
              {isOff ? "启用" : "停用"}
            </Button>
            <Button
              variant="ghost"
              size="sm"
              className="text-danger hover:bg-danger/10 hover:text-danger"
              onClick={onDelete}
            >
              删除
            </Button>
          </div>
        )}
      </CardFooter>
    </Card>
  );
}

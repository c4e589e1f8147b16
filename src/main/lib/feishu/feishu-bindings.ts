// The chats of a Feishu bot and their sessions. If a binding is archived, its chat stays, but gets no more messages of
// the session.
import type { FeishuChatBinding, UpdateFeishuBindingInput } from "@velmora/shared/types/chat-bridges.ts";
import { ChatBindings } from "../bridges/chat-bindings.ts";
import type { SessionIndex } from "../sessions/session-store.ts";
import { getSettings } from "../settings/settings-service.ts";
import { log } from "./feishu-context.ts";

/** The time of the last use is saved only this often. */
const SAVE_USE_AFTER_MS = 60_000;

export class FeishuBindings extends ChatBindings<FeishuChatBinding> {
  readonly #onChange: () => void;

  /** At every start, the channel and the model of the desktop replace those that were chosen in a chat. */
  constructor(path: string, sessions: Pick<SessionIndex, "getAgentSessionMeta">, onChange: () => void) {
    super(path, sessions, log);
    this.#onChange = onChange;
    const { agentChannelId, agentModelId } = getSettings();
    for (const stored of this.list()) {
      const session = sessions.getAgentSessionMeta(stored.sessionId);
      const isShelved = stored.source === "session-mirror" && session?.archived;
      this.byChat.set(stored.chatId, {
        ...stored,
        channelId: agentChannelId || stored.channelId,
        modelId: agentModelId || stored.modelId,
        ...(isShelved && { archived: true, archivedAt: stored.archivedAt ?? session.updatedAt }),
      });
    }
  }

  countActive(): number {
    return this.list().filter(({ archived }) => !archived).length;
  }

  /** If there are several, returns the one that was used last. Archived ones only count if there is no other. */
  findBySession(sessionId: string): FeishuChatBinding | undefined {
    const bindings = this.list().filter((binding) => binding.sessionId === sessionId);
    return bindings.sort(
      (a, b) => Number(a.archived ?? false) - Number(b.archived ?? false) || b.lastUsedAt - a.lastUsedAt,
    )[0];
  }

  /** Also brings back an archived binding. */
  markUsed(chatId: string): void {
    const binding = this.get(chatId);
    if (!binding) return;
    const { archived, lastUsedAt = 0 } = binding;
    const used = { ...binding, lastUsedAt: Date.now(), ...(archived && { archived: false, archivedAt: undefined }) };
    this.byChat.set(chatId, used);
    if (archived || used.lastUsedAt - lastUsedAt > SAVE_USE_AFTER_MS) this.save();
  }

  update({ chatId, workspaceId, sessionId, archived }: UpdateFeishuBindingInput): FeishuChatBinding | null {
    const binding = this.get(chatId);
    if (!binding) return null;
    return this.bind({
      ...binding,
      ...(typeof workspaceId === "string" && { workspaceId }),
      ...(typeof sessionId === "string" && { sessionId }),
      ...(archived === true && { archived, archivedAt: Date.now() }),
      ...(archived === false && { archived, archivedAt: undefined, lastUsedAt: binding.lastUsedAt ?? Date.now() }),
    });
  }

  protected override save(): void {
    super.save();
    this.#onChange();
  }
}

// The chats of one Feishu bot and their sessions. A binding that is archived keeps its chat, but its session's output no
// longer goes there.
import type { FeishuChatBinding, UpdateFeishuBindingInput } from "@velmora/shared/types/chat-bridges.ts";
import type { BridgeChatBindingStore } from "../bridges/chat-bindings.ts";
import type { SessionIndex } from "../sessions/session-store.ts";
import { getSettings } from "../settings/settings-service.ts";

/** The time of the last use isn't worth a write for every message. */
const SAVE_USE_AFTER_MS = 60_000;

type Sessions = Pick<SessionIndex, "getAgentSessionMeta">;

export class FeishuBindings {
  readonly #byChat = new Map<string, FeishuChatBinding>();
  readonly #store: BridgeChatBindingStore<FeishuChatBinding>;
  readonly #sessions: Sessions;
  readonly #onChange: () => void;

  /** At every start the desktop's channel and model win over those chosen in a chat. */
  constructor(store: BridgeChatBindingStore<FeishuChatBinding>, sessions: Sessions, onChange: () => void) {
    this.#store = store;
    this.#sessions = sessions;
    this.#onChange = onChange;
    const { agentChannelId, agentModelId } = getSettings();
    for (const stored of store.load()) {
      const session = sessions.getAgentSessionMeta(stored.sessionId);
      if (!session) continue;
      const isShelved = stored.source === "session-mirror" && session.archived;
      this.#byChat.set(stored.chatId, {
        ...stored,
        channelId: agentChannelId || stored.channelId,
        modelId: agentModelId || stored.modelId,
        ...(isShelved && { archived: true, archivedAt: stored.archivedAt ?? session.updatedAt }),
      });
    }
  }

  list(): FeishuChatBinding[] {
    return [...this.#byChat.values()];
  }

  countActive(): number {
    return this.list().filter(({ archived }) => !archived).length;
  }

  get(chatId: string): FeishuChatBinding | undefined {
    return this.#byChat.get(chatId);
  }

  /** Nothing when the session has been deleted meanwhile: the chat then begins a new one. */
  getUsable(chatId: string): FeishuChatBinding | undefined {
    const binding = this.get(chatId);
    return binding && this.#sessions.getAgentSessionMeta(binding.sessionId) ? binding : undefined;
  }

  /** Of several the one that was used last, and an archived one only when there is no other. */
  findBySession(sessionId: string): FeishuChatBinding | undefined {
    const bindings = this.list().filter((binding) => binding.sessionId === sessionId);
    return bindings.sort(
      (a, b) => Number(a.archived ?? false) - Number(b.archived ?? false) || b.lastUsedAt - a.lastUsedAt,
    )[0];
  }

  /** Takes the place of the chat's binding. */
  bind(binding: FeishuChatBinding): FeishuChatBinding {
    this.#byChat.set(binding.chatId, binding);
    this.#save();
    return binding;
  }

  /** A message in an archived chat opens it again. */
  markUsed(chatId: string): void {
    const binding = this.get(chatId);
    if (!binding) return;
    const { archived, lastUsedAt = 0 } = binding;
    const used = { ...binding, lastUsedAt: Date.now(), ...(archived && { archived: false, archivedAt: undefined }) };
    this.#byChat.set(chatId, used);
    if (archived || used.lastUsedAt - lastUsedAt > SAVE_USE_AFTER_MS) this.#save();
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

  /** Gives how many were removed. */
  remove(isMeant: (binding: FeishuChatBinding) => boolean): number {
    const gone = this.list().filter(isMeant);
    for (const { chatId } of gone) this.#byChat.delete(chatId);
    if (gone.length > 0) this.#save();
    return gone.length;
  }

  #save(): void {
    this.#store.save(this.list());
    this.#onChange();
  }
}

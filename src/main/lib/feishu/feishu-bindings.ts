// The chats of a Feishu bot and their sessions. If a binding is archived, its chat stays, but gets no more messages of
// the session.
import type { FeishuChatBinding, UpdateFeishuBindingInput } from "@velmora/shared/types/chat-bridges.ts";
import { type BridgeChatBindingStore, followSession } from "../bridges/chat-bindings.ts";
import type { SessionIndex } from "../sessions/session-store.ts";
import { getSettings } from "../settings/settings-service.ts";

/** The time of the last use is saved only this often. */
const SAVE_USE_AFTER_MS = 60_000;

type Sessions = Pick<SessionIndex, "getAgentSessionMeta">;

export class FeishuBindings {
  readonly #byChat = new Map<string, FeishuChatBinding>();
  readonly #store: BridgeChatBindingStore<FeishuChatBinding>;
  readonly #sessions: Sessions;
  readonly #onChange: () => void;

  /** At every start, the channel and the model of the desktop replace those that were chosen in a chat. */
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
        ...followSession(stored, sessions),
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

  /** Undefined if the session was deleted. The chat then starts a new one. */
  getUsable(chatId: string): FeishuChatBinding | undefined {
    const binding = this.get(chatId);
    return binding && this.#sessions.getAgentSessionMeta(binding.sessionId) ? binding : undefined;
  }

  /** If there are several, returns the one that was used last. Archived ones only count if there is no other. */
  findBySession(sessionId: string): FeishuChatBinding | undefined {
    const bindings = this.list().filter((binding) => binding.sessionId === sessionId);
    return bindings.sort(
      (a, b) => Number(a.archived ?? false) - Number(b.archived ?? false) || b.lastUsedAt - a.lastUsedAt,
    )[0];
  }

  /** Replaces the chat's binding. */
  bind(binding: FeishuChatBinding): FeishuChatBinding {
    this.#byChat.set(binding.chatId, binding);
    this.#save();
    return binding;
  }

  /** Also brings back an archived binding. */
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

  followMovedSessions(): void {
    for (const binding of this.list()) this.#byChat.set(binding.chatId, followSession(binding, this.#sessions));
    if (this.#byChat.size > 0) this.#save();
  }

  /** Returns how many were removed. */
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

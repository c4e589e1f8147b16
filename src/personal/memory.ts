// The personal memory of the signed-in account. It is stored by the service, and each answer from there replaces the
// local copy.
import type { MemoryTopic, PersonalMemoryState } from "@velmora/shared/types/personal.ts";
import type { MemoryEvidence } from "@velmora/shared/types/personal-memory.ts";
import { PersonalMemoryStore } from "./memory-store.ts";

/** Returns the parsed answer of the service, or throws. */
export type MemoryRequest = (path: string, body?: unknown, method?: string) => Promise<unknown>;

const BASE_PATH = "/api/model-cloud/personal-memory";

/** Each change contains the revision that the caller has seen. By default this is that of the local copy. */
export class PersonalMemoryClient extends PersonalMemoryStore {
  readonly #request: MemoryRequest;

  constructor(directory: string, request: MemoryRequest) {
    super(directory);
    this.#request = request;
  }

  async refresh(): Promise<PersonalMemoryState> {
    return this.replace(await this.#request(BASE_PATH));
  }

  settings(patch: { enabled?: boolean; automatic?: boolean }, revision?: number): Promise<PersonalMemoryState> {
    return this.#change("/settings", patch, revision);
  }

  /** Adds an entry, or changes the one with this id. */
  write(
    content: string,
    topic: MemoryTopic,
    { sessionId, messageId, quote, kind }: MemoryEvidence,
    id?: string,
    revision?: number,
  ): Promise<PersonalMemoryState> {
    return this.#change("/entries", { content, topic, source: { sessionId, messageId, quote, kind }, id }, revision);
  }

  delete(id: string, revision?: number): Promise<PersonalMemoryState> {
    return this.#change(`/entries/${encodeURIComponent(id)}/delete`, {}, revision);
  }

  versions(id: string): Promise<unknown> {
    return this.#request(`${BASE_PATH}/entries/${encodeURIComponent(id)}/history`);
  }

  async #change(path: string, body: object, revision = this.read().revision): Promise<PersonalMemoryState> {
    return this.replace(await this.#request(BASE_PATH + path, { ...body, revision }, "POST"));
  }
}

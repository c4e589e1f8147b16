// The personal memory of the signed-in account. The service owns it; each of its replies replaces the mirror.
import type { MemoryTopic, PersonalMemoryState } from "@velmora/shared/types/personal.ts";
import type { MemoryEvidence } from "@velmora/shared/types/personal-memory.ts";
import { PersonalMemoryStore } from "./memory-store.ts";

/** Gives the service's parsed reply, or throws. */
export type MemoryRequest = (path: string, body?: unknown, method?: string) => Promise<unknown>;

const BASE_PATH = "/api/model-cloud/personal-memory";

/** A change names the revision that its caller has seen; by default the mirror's. */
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

  /** Adds an entry, or changes the one with `id`. */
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

let client: PersonalMemoryClient | undefined;

export function initializePersonalMemory(directory: string, request: MemoryRequest): PersonalMemoryClient {
  client = new PersonalMemoryClient(directory, request);
  return client;
}

/** Nothing while nobody is signed in. */
export function findPersonalMemory(): PersonalMemoryClient | undefined {
  return client;
}

export function getPersonalMemory(): PersonalMemoryClient {
  if (!client) throw new Error("请先登录个人账号");
  return client;
}

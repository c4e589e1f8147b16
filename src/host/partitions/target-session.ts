// A connection to one page or frame through the protocol. Tabs are closed while their browser runs, so all listeners
// are removed and all waiting commands rejected when a connection ends.
import type { Params, ProtocolClient } from "../browser/pipe.ts";
import type { Off } from "../host.ts";

export const VIEW_CLOSED = "浏览器标签已关闭。";

export class TargetSession {
  readonly client: ProtocolClient;
  readonly id: string;
  /** For a page, this is also the id of its main frame. */
  readonly targetId: string;
  readonly #offs = new Set<Off>();
  #ended = false;

  constructor(client: ProtocolClient, id: string, targetId: string) {
    this.client = client;
    this.id = id;
    this.targetId = targetId;
  }

  async send<Reply = Params>(method: string, params?: Params): Promise<Reply> {
    if (this.#ended || !this.client.isOpen) throw new Error(VIEW_CLOSED);
    try {
      return (await this.client.send(method, params, this.id)) as Reply;
    } catch (error) {
      throw this.client.isOpen ? error : new Error(VIEW_CLOSED, { cause: error });
    }
  }

  /** Ignores errors. For commands that only fail if the page is gone or has changed. */
  tell(method: string, params?: Params): void {
    this.send(method, params).catch(() => {});
  }

  on<Event = Params>(event: string, listener: (params: Event) => void): Off {
    const off = this.client.on(event, listener as (params: Params) => void, this.id);
    this.#offs.add(off);
    return () => {
      off();
      this.#offs.delete(off);
    };
  }

  end(): void {
    this.#ended = true;
    for (const off of this.#offs) off();
    this.#offs.clear();
    this.client.abandon(this.id, new Error(VIEW_CLOSED));
  }
}

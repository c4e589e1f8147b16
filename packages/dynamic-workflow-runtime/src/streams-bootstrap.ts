// Channels, futures, and the check that ends a script which nothing can wake any more. Like the first bootstrap it goes
// into the context as source text, and can use nothing of this module.
import type { HostShim } from "./host-bootstrap.ts";

/** Gives the stall check, which holds only after all promise reactions have run. */
export function streamsBootstrap(shim: HostShim): () => void {
  const COMPACT_AFTER = 1024;
  const DONE = { done: true, value: undefined } as const;
  type Receiver = (result: IteratorResult<unknown>) => void;

  /** First in, first out, without moving all items for each one that is taken. */
  function createQueue<Item>() {
    let items: (Item | undefined)[] = [];
    let head = 0;
    return {
      size: () => items.length - head,
      put: (item: Item) => void items.push(item),
      take(): Item {
        const item = items[head] as Item;
        items[head++] = undefined;
        if (head >= COMPACT_AFTER && head * 2 >= items.length) {
          items = items.slice(head);
          head = 0;
        }
        return item;
      },
    };
  }

  const named = (name: string, message: string) => Object.assign(new Error(message), { name, code: name });
  const channels: { label: string; waiting(): number }[] = [];

  shim.host.future = async (body: () => unknown) => body();

  shim.host.channel = (name?: unknown) => {
    const label = name === undefined ? `channel #${channels.length + 1}` : String(name);
    const items = createQueue<unknown>();
    const receivers = createQueue<Receiver>();
    let isClosed = false;
    channels.push({ label, waiting: receivers.size });
    return {
      send(value: unknown) {
        if (isClosed) {
          throw named(
            "ChannelClosed",
            `Channel "${label}" is closed: send() after close(). The stage that produces into a channel owns its close; close it in a finally once every producer has finished.`,
          );
        }
        if (receivers.size() > 0) receivers.take()({ done: false, value });
        else items.put(value);
      },
      close() {
        isClosed = true;
        while (receivers.size() > 0) receivers.take()(DONE);
      },
      [Symbol.asyncIterator]() {
        let hasLeft = false;
        return {
          next: () =>
            new Promise((receive: Receiver) => {
              if (!hasLeft && items.size() > 0) receive({ done: false, value: items.take() });
              else if (hasLeft || isClosed) receive(DONE);
              else receivers.put(receive);
            }),
          async return() {
            hasLeft = true;
            return DONE;
          },
        };
      },
    };
  };

  // If no response is pending, nothing can wake the script any more.
  return () => {
    if (shim.isComplete() || shim.hasPendingRequests()) return;
    const blocked = channels.filter(({ waiting }) => waiting() > 0);
    const count = blocked.reduce((sum, { waiting }) => sum + waiting(), 0);
    const list = blocked.map(({ label, waiting }) => `${waiting()} on "${label}"`).join(", ");
    shim.fail(
      count > 0
        ? named(
            "ChannelDeadlock",
            `Deadlock: ${count} receiver(s) waiting (${list}) with no request in flight, so nothing can ever send again. Close each channel from the stage that produces into it (ch.close() in a finally) once its producers are done.`,
          )
        : named(
            "ScriptStalled",
            "Stalled: the script is suspended with no request in flight and no channel receiver waiting, so nothing can ever resolve what it awaits (a promise that is never settled).",
          ),
    );
  };
}

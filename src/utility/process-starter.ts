// The entry of the starter: it starts agent processes for the core (`lib/run/process-starter.ts`), and passes on what
// they and the core tell each other.
import type { Child } from "../host/host.ts";
import { connectToParent } from "../host/utility/parent.ts";
import { utility } from "../host/utility/utility.ts";
import type { StarterOrder, StarterReport } from "../main/lib/run/process-starter.ts";
import { startUtilityProcessWithRetry } from "../main/lib/run/start-utility-process.ts";

const processes = new Map<number, Promise<Child>>();

const core = connectToParent(
  (value, ports) => {
    const order = value as StarterOrder;
    if (order.kind === "leave") process.exit();
    if (order.kind === "start") return start(order);
    // Ignored if it couldn't be started: the core has been told.
    void processes.get(order.id)?.then(
      (child) => (order.kind === "kill" ? child.kill() : child.post(order.value, ports)),
      () => {},
    );
  },
  // Leaves before it is killed with all that it has started: each agent process notices, saves its run and ends itself.
  () => process.exit(),
);

function start({ id, entry, options }: Extract<StarterOrder, { kind: "start" }>): void {
  const report = (what: StarterReport) => core?.post(what);
  const end = (exitCode: number | null) => {
    processes.delete(id);
    report({ id, exitCode });
  };
  const fail = (error: Error) => {
    report({ id, error });
    end(null);
  };
  const started = startUtilityProcessWithRetry({
    shouldGoOn: () => true,
    start() {
      const child = utility.fork(entry, options);
      child.on("exit", end);
      child.on("error", child.pid === undefined ? fail : (error) => report({ id, error }));
      return child;
    },
  });
  processes.set(id, started);
  started.catch(fail);
}

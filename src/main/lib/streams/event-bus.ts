// Passes the events of agent runs on to all parts of the core that follow them: pages, bots, delegations, the usage
// log. If one listener fails, the others still get the event.
import type { AgentEventBus, AgentEventHandler, AgentEventMiddleware } from "../run/contracts.ts";

export function createAgentEventBus(): AgentEventBus {
  const handlers = new Set<AgentEventHandler>();
  const middlewares: AgentEventMiddleware[] = [];

  const bus: AgentEventBus = {
    emit(sessionId, payload) {
      const deliver = () => {
        for (const handler of [...handlers]) {
          try {
            handler(sessionId, payload);
          } catch (error) {
            console.error("[AgentEventBus] 事件处理器错误:", error);
          }
        }
      };
      const chain = middlewares.reduceRight<() => void>(
        (following, middleware) => () => {
          const next = once(following);
          try {
            middleware(sessionId, payload, next);
          } catch (error) {
            console.error("[AgentEventBus] 中间件错误:", error);
            next();
          }
        },
        deliver,
      );
      chain();
    },
    tell: (sessionId, event) => bus.emit(sessionId, { kind: "velmora_event", event }),
    on(handler) {
      handlers.add(handler);
      return () => void handlers.delete(handler);
    },
    use: (middleware) => void middlewares.push(middleware),
    dispose() {
      handlers.clear();
      middlewares.length = 0;
    },
  };
  return bus;
}

function once(operation: () => void): () => void {
  let done = false;
  return () => {
    if (done) return;
    done = true;
    operation();
  };
}

// Whether a message could not join a running turn only because the run had just ended. Known by the error's text, since
// that may come from the agent process.

export const SESSION_NOT_RUNNING = "会话未运行，无法追加消息";
export const NO_RUNNING_AGENT = "当前会话没有正在运行的 Agent";

const NOT_ACTIVE_CODE = "agent.query.not_active";
const NOT_ACTIVE_TEXTS = [
  SESSION_NOT_RUNNING,
  "无活跃消息通道可注入队列消息",
  NO_RUNNING_AGENT,
  "Agent session is not active",
];

export function isStaleActiveQueueError(error: unknown): boolean {
  const { code, message = error } = (error ?? {}) as { code?: unknown; message?: unknown };
  return code === NOT_ACTIVE_CODE || NOT_ACTIVE_TEXTS.some((text) => String(message).includes(text));
}

/** What the agent loop is called wherever people or models read its name. */
export const AGENT_RUNTIME_LABEL = "Re Ziduv";

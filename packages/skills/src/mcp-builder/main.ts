// "mcp-builder.mjs" of the skill "mcp-builder": a client that tries a server the way the program will, and the example.
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { type Command, Problem, reportFaults, runCommands } from "../shared/commands.ts";
import { toPath } from "../shared/files.ts";
import { readArguments } from "../shared/operations.ts";

const PATIENCE = { timeout: 20_000 };

const commands: Record<string, Command> = {
  try: {
    usage: `[--call 工具名 --args '{"参数": 1}'] -- <启动命令> <参数> …`,
    options: { call: { type: "string" }, args: { type: "string" } },
    async run([command, ...args], { call, args: given = "{}" }) {
      if (!command) throw new Problem("在 -- 后面写启动服务的命令，如 -- node server.mjs。");
      const input = readArguments(String(given));
      const client = new Client({ name: "mcp-builder", version: "1.0.0" });
      const faults = new Set<string>();
      client.onerror = ({ message }) => faults.add(`连接出错（标准输出里混进了日志？）：${message.split("\n")[0]}`);
      try {
        const env = process.env as Record<string, string>;
        await client
          .connect(new StdioClientTransport({ command: toPath(command), args, env }), PATIENCE)
          .catch((error) => {
            throw new Problem(`连不上服务：${(error as Error).message}。先看上面它自己的报错，依赖装了没有。`);
          });
        if (typeof call === "string") {
          const { isError, content } = await client.callTool({ name: call, arguments: input }, undefined, PATIENCE);
          if (isError) faults.add("工具返回了错误");
          return reportFaults([...faults], "调用成功：", [JSON.stringify(content, null, 2)]);
        }
        const { tools } = await client.listTools(undefined, PATIENCE);
        for (const { name, description } of tools) if (!description) faults.add(`工具 ${name} 没有 description`);
        const lines = tools.map(
          (tool) => `${tool.name}：${tool.description ?? ""}\n  ${JSON.stringify(tool.inputSchema)}`,
        );
        return reportFaults([...faults], `连接成功，${tools.length} 个工具：`, lines);
      } finally {
        await client.close();
      }
    },
  },
};

// The example keeps the standard output for itself.
if (process.argv[2] === "example") await import("./example.ts");
else await runCommands(commands, process.argv, "mcp-builder.mjs example 启动示例服务。");

// "mcp-builder.mjs" of the skill "mcp-builder": a client that tries a server the way the program will, and the example.
import type { ChildProcess } from "node:child_process";
import { createInterface } from "node:readline";
import { Client, type ClientOptions, ProtocolError, parseJSONRPCMessage } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import { type Command, Problem, reportFaults, runCommands } from "../shared/commands.ts";
import { toPath } from "../shared/files.ts";
import { readArguments } from "../shared/operations.ts";

const PATIENCE = { timeout: 20_000 };
const AS_USUAL = undefined;
/** For servers that refuse the handshake, since they speak only the version without one. */
const WITHOUT_HANDSHAKE: ClientOptions = { versionNegotiation: { mode: { pin: "2026-07-28" } } };
/** How they refuse it, as in `mcp-client.ts`. Any other error is the server's own. */
const REFUSALS = [-32022, -32600, -32601, -32602];

/** Hears also the lines that are no messages. The library skips them, or says only what they lack. */
class HeardProgram extends StdioClientTransport {
  onnoise?: (line: string) => void;

  override async start(): Promise<void> {
    await super.start();
    // Private in the library's types, which is why its version is pinned.
    const { _process } = this as unknown as { _process: ChildProcess };
    createInterface({ input: _process.stdout! }).on("line", (line) => {
      if (line.trim() && !isMessage(line)) this.onnoise?.(line);
    });
  }
}

function isMessage(line: string): boolean {
  try {
    return Boolean(parseJSONRPCMessage(JSON.parse(line)));
  } catch {
    return false;
  }
}

const commands: Record<string, Command> = {
  try: {
    usage: `[--call 工具名 --args '{"参数": 1}'] -- <启动命令> <参数> …`,
    options: { call: { type: "string" }, args: { type: "string" } },
    async run([command, ...args], { call, args: given = "{}" }) {
      if (!command) throw new Problem("在 -- 后面写启动服务的命令，如 -- node server.mjs。");
      const input = readArguments(String(given));
      const faults = new Set<string>();
      const connect = async (options: ClientOptions | undefined) => {
        const client = new Client({ name: "mcp-builder", version: "1.0.0" }, options);
        client.onerror = ({ name, message }) => {
          if (name !== "ZodError") faults.add(`连接出错：${message.split("\n")[0]}`);
        };
        const transport = new HeardProgram({
          command: toPath(command),
          args,
          env: process.env as Record<string, string>,
        });
        transport.onnoise = (line) => faults.add(`标准输出里混进了日志：${line}`);
        await client.connect(transport, PATIENCE);
        return client;
      };
      const client = await connect(AS_USUAL)
        .catch((refusal) => {
          if (!(refusal instanceof ProtocolError && REFUSALS.includes(refusal.code))) throw refusal;
          return connect(WITHOUT_HANDSHAKE).catch(() => Promise.reject(refusal));
        })
        .catch((error) => {
          throw new Problem(`连不上服务：${(error as Error).message}。先看上面它自己的报错，依赖装了没有。`);
        });
      try {
        if (typeof call === "string") {
          const { isError, content } = await client.callTool({ name: call, arguments: input }, PATIENCE);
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

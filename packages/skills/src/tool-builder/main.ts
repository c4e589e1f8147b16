// "tool-builder.mjs" of the skill "tool-builder".
import type { ChatToolMeta } from "@velmora/shared/types/chat.ts";
import { executeHttpRequest } from "../../../../src/main/lib/chat-tools/http-request.ts";
import { Problem, requireNames, runCommands } from "../shared/commands.ts";
import { readText } from "../shared/files.ts";
import { readArguments } from "../shared/operations.ts";
import { readTool } from "./record.ts";
import { readTools, type ToolsFile, writeTools } from "./store.ts";

const LONGEST_RESULT = 4000;

await runCommands({
  list: {
    usage: "",
    run() {
      const { customTools, toolStates } = readTools();
      const lines = customTools.map(({ id, name, description, params = [], httpConfig }) => {
        // The rest of an address may hold a key, as the headers do.
        const host = /^https?:\/\/(?:[^/@]*@)?([^/?#]*)/i.exec(httpConfig?.urlTemplate ?? "")?.[1] ?? "没有地址";
        const state = toolStates[id]?.enabled ? "已启用" : "未启用";
        const call = `${id}(${params.map((param) => param.name).join(", ")})`;
        return [call, name, state, `${httpConfig?.method ?? ""} ${host}`, description].join(" ｜ ");
      });
      return lines.join("\n") || "还没有自定义工具。";
    },
  },
  try: {
    usage: `<工具 id、工具.json 或 -> --args '{"city": "上海"}'`,
    options: { args: { type: "string" } },
    async run(names, { args = "{}" }) {
      const [source] = requireNames(names, ["工具"]);
      const isFile = source === "-" || /\.json$/i.test(source);
      const { id, params = [], httpConfig } = isFile ? readTool(readText(source)) : findTool(readTools(), source);
      if (!httpConfig) throw new Problem(`工具 ${id} 缺少 HTTP 配置。`);
      const input = readArguments(String(args));
      const missing = params.filter(({ name, required }) => required && input[name] === undefined);
      if (missing.length > 0) throw new Problem(`--args 里缺少 ${missing.map(({ name }) => name).join("、")}。`);
      const result = await executeHttpRequest(input, httpConfig).catch(({ message, cause }: Error) => {
        const reason = `${message}${cause instanceof Error ? `（${cause.message}）` : ""}`.slice(0, LONGEST_RESULT);
        throw new Problem(`请求失败：${reason}。对照接口文档核对地址、密钥和参数。`);
      });
      const text = typeof result === "string" ? result : JSON.stringify(result, null, 2);
      if (text.length <= LONGEST_RESULT) return text;
      return `${text.slice(0, LONGEST_RESULT)}\n……共 ${text.length} 个字符。用 resultPath 只取需要的部分。`;
    },
  },
  add: {
    usage: "<工具.json 或 ->",
    run(names, { overwrite }) {
      const tool = readTool(readText(...requireNames(names, ["工具定义"])));
      const tools = readTools();
      const index = tools.customTools.findIndex(({ id }) => id === tool.id);
      if (index >= 0 && !overwrite) throw new Problem(`已有工具 ${tool.id}，没有改动它。确认要替换时加 --overwrite。`);
      tools.customTools[index < 0 ? tools.customTools.length : index] = tool;
      // A tool that the person has switched off stays off.
      if (index < 0) tools.toolStates[tool.id] = { enabled: true };
      writeTools(tools);
      return `已保存工具 ${tool.id}，${tools.toolStates[tool.id]?.enabled ? "已启用，聊天中可以调用" : "仍未启用"}。`;
    },
  },
  remove: {
    usage: "<工具 id>",
    run(names) {
      const tools = readTools();
      const { id } = findTool(tools, ...requireNames(names, ["工具 id"]));
      delete tools.toolStates[id];
      delete tools.toolCredentials[id];
      writeTools({ ...tools, customTools: tools.customTools.filter((tool) => tool.id !== id) });
      return `已删除工具 ${id}。`;
    },
  },
});

function findTool({ customTools }: ToolsFile, id: string): ChatToolMeta {
  const found = customTools.find((tool) => tool.id === id);
  if (!found) throw new Problem(`没有自定义工具 ${id}。用 list 查看现有的工具。`);
  return found;
}

// "velmora.mjs", the program's command-line tool.
import { runCommands } from "../shared/commands.ts";
import { SESSION_COMMANDS } from "./commands.ts";

const [node = "", , first = "help", ...rest] = process.argv;
const args = first === "session" ? rest : [first === "help" || first === "--help" ? first : "unknown"];
await runCommands(SESSION_COMMANDS, [node, "velmora session", ...args], "只读取，不改动任何会话。轮次从 1 开始。");

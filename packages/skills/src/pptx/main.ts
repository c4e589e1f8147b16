// "pptx.mjs" of the skill "pptx".
import { runCommands } from "../shared/commands.ts";
import { DECK_COMMANDS, writeNewDeck } from "./commands.ts";

await runCommands({ ...DECK_COMMANDS, new: { usage: "<草稿.md 或 -> <输出.pptx>", run: writeNewDeck } });

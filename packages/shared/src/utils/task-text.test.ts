import { expect, test } from "vitest";
import { taskText } from "./task-text.ts";

const time = "**当前时间: 2025-03-01 08:30 **";

test.each([
  ["plain text", "  列出文件 ", "列出文件"],
  [
    "context before and files after",
    `${time}\n\n<workspace_state>\na\n</workspace_state>\n\n<working_directory>/w</working_directory>\n\n总结这个文件\n<attached_files>\n- a.txt\n</attached_files>`,
    "总结这个文件",
  ],
  [
    "a context tag that the person wrote later on stays",
    "解释 <project_memory>x</project_memory>",
    "解释 <project_memory>x</project_memory>",
  ],
  ["time in the middle stays", `看 ${time}`, `看 ${time}`],
  ["a line that only begins like the time line stays", `${time} 是几点`, `${time} 是几点`],
])("%s", (_name, message, expected) => {
  expect(taskText(message)).toBe(expected);
});

test("text blocks are joined by line breaks, pictures left out", () => {
  expect(
    taskText([
      { type: "text", text: "<media_references>m</media_references>" },
      { type: "image" },
      { type: "text", text: "第一行" },
      { type: "text", text: "第二行" },
    ]),
  ).toBe("第一行\n第二行");
});

// Lists with boxes to tick.
import { Node } from "@tiptap/core";
import { TaskItem, TaskList } from "@tiptap/extension-list";

const taskItem = TaskItem.extend({
  // The box belongs to the view. The kit's own HTML has it too, and takes the first `div` of an item for all its
  // content.
  parseHTML: () => [{ tag: 'li[data-type="taskItem"]', priority: 51 }],
  renderHTML: ({ HTMLAttributes }) => ["li", { ...HTMLAttributes, "data-type": "taskItem" }, 0],
}).configure({
  nested: true,
  HTMLAttributes: { "data-type": "taskItem" },
  a11y: { checkboxLabel: (item) => `待办：${item.firstChild?.textContent ?? ""}` },
});

/** Tasks between plain items, or with numbers. Nobody can make such a list here, but files hold them. */
const mixedList = Node.create({
  name: "mixedList",
  group: "block list",
  content: "(listItem | taskItem)+",
  addAttributes: () => ({
    ordered: { default: false, rendered: false, parseHTML: (list) => list.tagName === "OL" },
    start: { default: 1 },
  }),
  parseHTML: () => [{ tag: '[data-type="mixedList"]', priority: 51 }],
  renderHTML: ({ node, HTMLAttributes }) => [
    node.attrs.ordered ? "ol" : "ul",
    { ...HTMLAttributes, "data-type": "mixedList" },
    0,
  ],
});

export const taskNodes = [TaskList, taskItem, mixedList];

// Task lists, whose items have checkboxes.
import { Node } from "@tiptap/core";
import { TaskItem, TaskList } from "@tiptap/extension-list";

const taskItem = TaskItem.extend({
  // The checkbox is added by the node's view. The kit's own HTML contains it too, and reads the first `div` of an item
  // as its content.
  parseHTML: () => [{ tag: 'li[data-type="taskItem"]', priority: 51 }],
  renderHTML: ({ HTMLAttributes }) => ["li", { ...HTMLAttributes, "data-type": "taskItem" }, 0],
}).configure({
  nested: true,
  HTMLAttributes: { "data-type": "taskItem" },
  a11y: { checkboxLabel: (item) => `待办：${item.firstChild?.textContent ?? ""}` },
});

/**
 * Lists with both tasks and plain items, and numbered lists with tasks. They can't be created here, but files may
 * contain them.
 */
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

// Shows a dialog above one of the program's pages and returns the person's answer. The text of this function is sent to
// the page, so it must not use anything outside itself except for types.
import type { DialogAnswer, DialogView } from "./dialog-view.ts";

export function showDialog(view: DialogView): Promise<DialogAnswer> {
  // By day or by night and in the font of the page itself, whatever the system prefers.
  const { colorScheme, fontFamily } = getComputedStyle(document.documentElement);
  const style = `
    :host { all: initial; }
    dialog { --line: light-dark(#d9d6cc, #4b4b48); --accent: light-dark(#2f6152, #8fc3b1);
      color-scheme: ${colorScheme === "normal" ? "light dark" : colorScheme}; font: 14px/1.6 ${fontFamily}; color: var(--ink, light-dark(#222, #eee));
      background: var(--raised, light-dark(#fffefb, #262624)); border: 1px solid var(--line); border-radius: 12px;
      box-shadow: 0 12px 40px #0004; padding: 20px; width: min(520px, 90vw); box-sizing: border-box; }
    dialog::backdrop { background: #0004; }
    h1 { font-size: 16px; margin: 0 0 12px; }
    p { margin: 0 0 8px; white-space: pre-wrap; overflow-wrap: anywhere; max-height: 40vh; overflow: auto; }
    input, select, button { font: inherit; color: inherit; background: none; border: 1px solid var(--line); border-radius: 8px; }
    input, select { width: 100%; box-sizing: border-box; margin-bottom: 8px; padding: 6px 10px; }
    select { height: 40vh; padding: 4px; overflow-y: auto; }
    select, p { scrollbar-width: thin; scrollbar-color: var(--line) transparent; }
    option { padding: 4px 8px; border-radius: 6px; }
    footer { display: flex; gap: 8px; margin-top: 12px; }
    button { padding: 4px 16px; }
    button:hover { border-color: var(--accent); }
    .question { justify-content: flex-end; }
    .browse button:first-child { margin-right: auto; }
    .browse button:last-child { color: light-dark(#fff, #1d1d1b); background: var(--accent); border-color: var(--accent); }
    :focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }`;

  function element<Name extends keyof HTMLElementTagNameMap>(
    name: Name,
    properties: Partial<HTMLElementTagNameMap[Name]>,
    ...children: Node[]
  ): HTMLElementTagNameMap[Name] {
    const made = Object.assign(document.createElement(name), properties);
    made.append(...children);
    return made;
  }

  return new Promise((resolve) => {
    const host = element("div", {});
    const dialog = element("dialog", {});
    // Not passed on, since a dialog of the page itself would treat them as a click outside of it, as its own Escape
    // key, or prevent scrolling.
    for (const type of ["pointerdown", "click", "wheel"])
      host.addEventListener(type, (event) => event.stopPropagation());
    const keepEscape = (event: KeyboardEvent) => event.key === "Escape" && event.stopPropagation();
    window.addEventListener("keydown", keepEscape, true);
    const finish = (answer: DialogAnswer): void => {
      window.removeEventListener("keydown", keepEscape, true);
      host.remove();
      resolve(answer);
    };
    const button = (label: string, answer: () => DialogAnswer): HTMLButtonElement =>
      element("button", { type: "button", textContent: label, onclick: () => finish(answer()) });

    dialog.append(element("style", { textContent: style }), element("h1", { textContent: view.title }));
    if (view.kind === "question") {
      dialog.append(element("p", { textContent: view.message }), element("p", { textContent: view.detail }));
      dialog.append(
        element(
          "footer",
          { className: "question" },
          ...view.buttons.map((label, index) => button(label, () => ({ button: index }))),
        ),
      );
    } else {
      const path = element("input", { value: view.folder, ariaLabel: "文件夹" });
      const name = element("input", { value: view.name, ariaLabel: "文件名" });
      const list = element("select", { multiple: true, ariaLabel: "内容" });
      for (const entry of view.entries) {
        list.append(
          element("option", { value: entry.name, textContent: entry.folder ? `${entry.name}/` : entry.name }),
        );
      }
      if (view.entries.length === 0) {
        const texts = { folders: "这里没有别的文件夹", files: "这里没有可选的文件", save: "这个文件夹是空的" };
        list.append(element("option", { disabled: true, textContent: texts[view.choose] }));
      }
      const chosen = (): string[] => [...list.selectedOptions].map((option) => option.value);
      const choose = (): DialogAnswer => ({
        choose: view.choose === "save" ? [name.value] : chosen(),
        ...(path.value !== view.folder && { typed: path.value }),
      });

      list.onchange = () => {
        const entry = view.entries.find((candidate) => candidate.name === list.value);
        if (entry && !entry.folder) name.value = entry.name;
      };
      list.ondblclick = () => {
        const entry = view.entries.find((candidate) => candidate.name === list.value);
        if (entry) finish(entry.folder ? { enter: entry.name } : choose());
      };
      // Enter chooses a file whose whole path was typed, and otherwise opens the folder.
      path.onkeydown = ({ key }) => {
        if (key === "Enter")
          finish(view.choose === "files" ? { choose: [], typed: path.value } : { enter: path.value });
      };
      name.onkeydown = ({ key, isComposing }) => {
        if (key === "Enter" && !isComposing) finish(choose());
      };
      dialog.append(path, list);
      if (view.choose === "save") dialog.append(name);
      dialog.append(
        element(
          "footer",
          { className: "browse" },
          button("上一级", () => ({ enter: ".." })),
          button("取消", () => null),
          button(view.choose === "save" ? "保存" : "选择", choose),
        ),
      );
    }
    dialog.oncancel = () => finish(null);
    host.attachShadow({ mode: "open" }).append(dialog);
    document.documentElement.append(host);
    dialog.showModal();
  });
}

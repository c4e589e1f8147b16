// Creates elements. Strings among the children are always added as text, never as HTML.

type Child = Node | string | false | undefined;

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const made = Object.assign(document.createElement(tag), properties);
  made.append(...children.filter((child): child is Node | string => Boolean(child)));
  return made;
}

/** Disabled until its work has ended. */
export function button(label: string, className: string, work: () => unknown): HTMLButtonElement {
  const made = element("button", { type: "button", className }, label);
  made.onclick = async () => {
    made.disabled = true;
    try {
      await work();
    } finally {
      made.disabled = false;
    }
  };
  return made;
}

export function runMark(running: boolean, waiting: boolean): HTMLElement {
  const text = waiting ? "等你确认" : running && "进行中";
  return element("span", { className: waiting ? "mark waiting" : "mark" }, text);
}

/** Creates a line for errors. `attempt` clears it, runs some work, and shows its error. */
export function failureLine() {
  const line = element("p", { className: "notice", role: "alert" });
  async function attempt(work: () => Promise<unknown>): Promise<void> {
    line.textContent = "";
    try {
      await work();
    } catch (error) {
      line.textContent = (error as Error).message;
    }
  }
  return { line, attempt };
}

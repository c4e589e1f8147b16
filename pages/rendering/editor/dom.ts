// For node views, which are drawn without React.

export function createElement<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className: string,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (className) element.className = className;
  element.append(...children);
  return element;
}

/** Drawn by the style sheet, after its name. */
export function createIcon(name: "copy" | "check" | "edit" | "delete"): HTMLElement {
  return createElement("span", `velmora-icon velmora-icon-${name}`);
}

/** Its click is its own: the editor neither moves its selection nor hears of it. */
export function createButton(onClick: () => void, ...children: (Node | string)[]): HTMLButtonElement {
  const button = createElement("button", "", ...children);
  button.type = "button";
  button.addEventListener("mousedown", (event) => event.preventDefault());
  button.addEventListener("click", (event) => {
    event.stopPropagation();
    onClick();
  });
  return button;
}

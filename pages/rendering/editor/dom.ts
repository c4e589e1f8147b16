// Creates elements for node views, which are rendered without React.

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

/** The icon's picture is defined in the style sheet, by its name. */
export function createIcon(name: "copy" | "check" | "edit" | "delete"): HTMLElement {
  return createElement("span", `velmora-icon velmora-icon-${name}`);
}

/** The editor doesn't get the click, and its selection doesn't change. */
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

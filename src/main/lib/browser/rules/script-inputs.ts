// The input of the program's page scripts. It is checked in the core and passed to the page as data.

export interface BrowserDomActionInput {
  action: "focus" | "fill" | "click" | "inspect";
  selector: string;
  text?: string;
}

export interface BrowserScrollInput {
  selector?: string;
  deltaY?: number;
  position?: "top" | "bottom";
}

export interface BrowserExtractInput {
  selector?: string;
  format: "text" | "markdown";
  maxChars?: number;
}

export interface BrowserSelectOptionInput {
  /** Not needed if the element is already known. */
  selector?: string;
  value?: string;
  label?: string;
  index?: number;
}

export interface BrowserWaitCondition {
  kind: "url" | "text" | "selector";
  value: string;
}

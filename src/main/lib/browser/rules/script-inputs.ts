// What the fixed page scripts are given. The core checks it, and the page gets it as data.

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
  selector: string;
  value?: string;
  label?: string;
  index?: number;
}

export interface BrowserWaitCondition {
  kind: "url" | "text" | "selector";
  value: string;
}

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

export interface Point {
  x: number;
  y: number;
}

export interface PointWish {
  /** Scrolls the element to this part of the window first. */
  scrollTo?: "center" | "start" | "end";
  /** Also takes a point where another control lies within the element. */
  isAnyPart?: boolean;
  /** Also takes a point at which what is around a text takes its clicks. A menu that is just opening takes none yet. */
  isAround?: boolean;
  /** For something that is held above it: meanwhile many boards take no clicks, but what is dropped. */
  isDrop?: boolean;
  /** Doesn't wait until the element stands still. */
  isAtOnce?: boolean;
  /** For a frame's element: a point in that frame, which has to be reached. */
  within?: Point;
}

/** The point, in the element's own frame, or what is in the way. */
export interface PointReply {
  point?: Point;
  obstacle?: "hidden" | "outside" | "inert" | "covered";
  /** The name of what lies above the element. */
  cover?: string;
  /** A calendar, which its field has opened, is gone when the field is left. */
  isCalendar?: boolean;
}

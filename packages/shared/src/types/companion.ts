// The guided companion: tutorials, and the next action on the way to a goal that the user named.

export type CompanionCompletion = "input" | "click" | "visible" | "reply-completed";

export interface CompanionTutorial {
  id: string;
  revision: number;
  edition: "team" | "personal";
  title: string;
  description: string;
  /** Offered on first use. */
  first_run: boolean;
  steps: {
    id: string;
    title: string;
    body: string;
    /** The key of a place in the interface. */
    target: string;
    completion: CompanionCompletion;
    sample: string;
  }[];
}

export interface CompanionCatalog {
  /** Whose progress this is; null when signed out. */
  identity: string | null;
  tutorials: CompanionTutorial[];
}

/** What the page shows right now. Absent members take a plain default. */
export interface CompanionObservation {
  view?: string;
  view_label?: string;
  role?: string;
  can_manage_org?: boolean;
  has_active_chat?: boolean;
  chat_running?: boolean;
  chat_has_input?: boolean;
  chat_assistant_count?: number;
  open_modal?: string;
  visible_targets?: {
    key: string;
    label?: string;
    kind?: "button" | "input" | "nav" | "area";
    disabled?: boolean;
    has_value?: boolean;
  }[];
  last_event?: string;
}

export interface CompanionTurnInput {
  goal?: string;
  messages: { role: "user" | "assistant"; content: string }[];
  observation: CompanionObservation;
}

export interface CompanionTurn {
  action: "ask_user" | "guide_element" | "wait_for_progress" | "complete";
  reply: string;
  title: string;
  body: string;
  target: string | null;
  completion: CompanionCompletion | null;
  /** A main view to switch to. */
  navigate_view: string | null;
  /** A text to put into the composer. */
  prefill: string;
  concept_tip: string;
  quick_replies: string[];
  model_used: string;
}

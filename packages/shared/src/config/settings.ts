// Every setting of "settings.json", with the kind of its value and what holds until a person chooses something else.
import type { EnvironmentCheckResult } from "../types/environment.ts";
import type { ReasoningLevel } from "../types/model-channel.ts";
import type {
  AgentThinking,
  FeishuSessionMirrorSettings,
  InterfaceVariant,
  MainWindowState,
  MarkdownFontSize,
  ReminderKind,
  SavedTabState,
  ShortcutOverride,
  ThemeMode,
  ThemeStyle,
  VisionRelaySettings,
  VoiceDictationPreferences,
  WindowsShellPreference,
} from "../types/settings.ts";

interface Setting<Value, Fallback, IsStored extends boolean> {
  kind: "text" | "number" | "flag" | "texts" | "record";
  fallback: Fallback;
  /**
   * The fallback is written into the file with the next change, so a later one reaches only new accounts. That is so for
   * the oldest settings; new ones are better off without it.
   */
  isStored: IsStored;
  /** Never set: it only carries the type. */
  value?: Value;
}

/** The value's type is that of the kind, unless a narrower one is named. */
function declare<Kind>(kind: Setting<never, never, boolean>["kind"]) {
  function setting<Value extends Kind = Kind>(): Setting<Value, undefined, false>;
  function setting<Value extends Kind = Kind>(fallback: NoInfer<Value>): Setting<Value, Value, false>;
  function setting<Value extends Kind = Kind>(fallback: NoInfer<Value>, stored: "stored"): Setting<Value, Value, true>;
  function setting(fallback?: unknown, stored?: "stored"): unknown {
    return { kind, fallback, isStored: stored !== undefined };
  }
  return setting;
}

const text = declare<string>("text");
const number = declare<number>("number");
const flag = declare<boolean>("flag");
const texts = declare<string[]>("texts");
const record = declare<object>("record");

export const SETTINGS = {
  // The look
  themeMode: text<ThemeMode>("light", "stored"),
  themeStyle: text<ThemeStyle>(),
  interfaceVariant: text<InterfaceVariant>("modern", "stored"),
  markdownFontSize: text<MarkdownFontSize>("medium"),
  appIconVariant: text(),
  mainWindowState: record<MainWindowState>(),
  tabState: record<SavedTabState>(),
  scratchPadActive: flag(),

  // Reminders
  notificationsEnabled: flag(true, "stored"),
  notificationSoundEnabled: flag(true),
  /** Only the kinds that the person has changed. */
  notificationSounds: record<Partial<Record<ReminderKind, string>>>({}),

  // Reading and writing
  longTextPasteAsAttachmentEnabled: flag(false, "stored"),
  richTextRenderingEnabled: flag(false, "stored"),
  /** Keeps the last instruction in sight while someone scrolls back. */
  stickyUserMessageEnabled: flag(true),
  sessionHoverPreviewEnabled: flag(false),
  shortcutOverrides: record<Record<string, ShortcutOverride>>({}),
  /** Messages are sent with the command or control key and Enter. */
  sendWithCmdEnter: flag(false),
  voiceDictation: record<VoiceDictationPreferences>(),

  // What runs begin with
  /** Default channel and model for new sessions, for bot chats and for the phone. */
  agentChannelId: text(),
  agentModelId: text(),
  /** The channels that agents may use. */
  agentChannelIds: texts([]),
  /** The current workspace. */
  agentWorkspaceId: text(),
  /** "pi"; files of older versions may name another runtime. */
  agentRuntime: text("pi", "stored"),
  agentThinking: record<AgentThinking>({ type: "adaptive" }, "stored"),
  /** Reasoning effort of agent runs, fitted to the levels of the model. */
  agentEffort: text<ReasoningLevel>(),
  /** Reasoning level given to new sessions. */
  defaultOpenAIThinkingLevel: text<ReasoningLevel>(),
  /** What a run may cost, and how many answers the model may give in it. 0 means no limit. */
  agentMaxBudgetUsd: number(0),
  agentMaxTurns: number(0),
  agentAutomationGroupOrder: number(),
  agentMarketPreviewEnabled: flag(true),
  windowsShellPreference: text<WindowsShellPreference>("auto", "stored"),
  visionRelay: record<VisionRelaySettings>({ enabled: false }, "stored"),
  /** Built-in MCP servers that are off by default and switched on. */
  builtinMcpEnabledIds: texts([]),
  /** Built-in MCP servers that are on by default and switched off. */
  builtinMcpDisabledIds: texts([], "stored"),
  computerUseAlwaysAllowedApps: texts([], "stored"),
  /** Version of the managed browser's risk notice that the person has confirmed. */
  browserRiskDisclaimerVersion: number(),
  feishuSessionMirror: record<FeishuSessionMirrorSettings>({ mode: "off" }, "stored"),

  // Tidying up
  /** Days without a change after which a session is archived; 0 for never. */
  archiveAfterDays: number(7),
  autoCleanupTempOnStart: flag(true),
  /** Days after which the transcripts of archived sessions are removed at start; 0 for never. */
  autoCleanupArchivedDays: number(0),

  // The first start
  onboardingCompleted: flag(false, "stored"),
  environmentCheckSkipped: flag(false, "stored"),
  /** The last check of the person's tools. */
  lastEnvironmentCheck: record<EnvironmentCheckResult>(),
};

type Table = typeof SETTINGS;
export type SettingName = keyof Table;
type ValueOf<Name extends SettingName> = NonNullable<Table[Name]["value"]>;
type StoredName = { [Name in SettingName]: Table[Name]["isStored"] extends true ? Name : never }[SettingName];

/** The settings as they are read. Members whose fallback isn't stored are absent until somebody chooses a value. */
export type SettingValues = { [Name in StoredName]: ValueOf<Name> } & {
  [Name in Exclude<SettingName, StoredName>]?: ValueOf<Name>;
};

/** Returns the present value, or the fallback. It may be shared, so it must not be changed. */
export function settingOf<Name extends SettingName>(
  settings: Partial<SettingValues>,
  name: Name,
): ValueOf<Name> | Table[Name]["fallback"] {
  return (settings[name] as ValueOf<Name> | null | undefined) ?? SETTINGS[name].fallback;
}

/** A new record for each caller, so that nobody can change the fallbacks. */
export function createDefaultSettings(): Pick<SettingValues, StoredName> {
  const stored = Object.entries(SETTINGS).filter(([, { isStored }]) => isStored);
  return JSON.parse(JSON.stringify(Object.fromEntries(stored.map(([name, { fallback }]) => [name, fallback]))));
}

// The desktop host, as the core sees it: windows, requests, files, secrets and the system's desktop. The real one stands
// on an installed Chromium (`create-host.ts`); the fake in `fake/` records calls and plays prepared answers. Everything
// that a system lacks says so through `available()`; nothing pretends.
import type { Partitions } from "./partitions/contract.ts";

export interface Host {
  app: App;
  windows: Windows;
  channel: Channel;
  utility: Utility;
  files: LocalFiles;
  capture: Capture;
  secrets: Secrets;
  dialogs: Dialogs;
  clipboard: Clipboard;
  notify: Notify;
  displays: Displays;
  shell: Shell;
  power: Power;
  folders: Folders;
  /** Profiles and tabs of the managed browser. Their code loads at the first call. */
  partitions(): Promise<Partitions>;
  menu: ApplicationMenu;
  tray: Tray;
  badge: Badge;
  panels: Panels;
  shortcuts: Shortcuts;
  pointer: Pointer;
  paste: Paste;
}

/** Ends a subscription. Calling it twice does no harm. */
export type Off = () => void;

/** An event that a listener may hold back. */
export interface Holdable {
  preventDefault(): void;
}

export interface HostOptions {
  /** The host's own folder below the data root: browser profile, lock file. */
  folder: string;
  logFolder: string;
  resourcesFolder: string;
  /** Pages as built by Vite, served at the application's origin. */
  pagesFolder: string;
  version: string;
  /** False under `npm start`. */
  packaged: boolean;
  /** A test start: a browser without a window that a test can join. */
  test: boolean;
}

// --- The application ---------------------------------------------------------------------------------------------------

export interface App {
  readonly version: string;
  readonly packaged: boolean;
  /** True in a test start. */
  readonly test: boolean;
  readonly resourcesFolder: string;
  /** The program's own arguments, without the runtime and the script. A second start gives them in the same form. */
  readonly argv: readonly string[];
  readonly platform: NodeJS.Platform;
  /** True for the one process that may use this data folder. The lock ends with the process, however it ends. */
  lock(dataFolder: string): Promise<boolean>;
  /** A later start on the same data folder hands over its arguments and ends. Early ones wait for the first listener. */
  onSecondStart(listener: (start: { argv: string[]; cwd: string }) => void): Off;
  /** Called for every request to quit. A listener that holds it back calls `quit` again when it is ready. */
  onQuitRequest(listener: (event: Holdable) => void): Off;
  /** Asks, lets pages save, closes them one by one, ends the browser and then the process. */
  quit(): void;
  /** The start script begins the program anew after this one has ended, also when the quitting was held back first. */
  relaunch(args?: readonly string[]): void;
  /** Ends the process at once, without asking anybody. */
  exit(code: number): void;
}

// --- Windows -----------------------------------------------------------------------------------------------------------

export interface Windows {
  create(options: WindowOptions): Promise<HostWindow>;
  /** Panels are left out, unless they are asked for. */
  all(options?: { withPanels?: boolean }): HostWindow[];
  focused(): HostWindow | null;
}

export interface WindowOptions {
  /** Path below the application's origin, such as "/index.html?window=main", or a "data:" address without a bridge. */
  url: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  x?: number;
  y?: number;
  /** Shown only when `show` is called. The system may still show a minimised window in its bar. */
  hidden?: boolean;
  maximized?: boolean;
  /** Shown until the page sets its own title. */
  title?: string;
  /** Colour of the window until its page has loaded. */
  background?: string;
  /** File of a classic script, run before the page's own. It receives `PageTransport` as its one argument. */
  bridgeScript?: string;
  /** Set by `Panels`: the window doesn't count among the others. */
  panel?: boolean;
}

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface HostWindow {
  readonly id: number;
  readonly page: Page;
  show(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  maximize(): void;
  restore(): void;
  isVisible(): boolean;
  isMinimized(): boolean;
  /** True also for a hidden or minimised window that will be maximised when it is shown again. */
  isMaximized(): boolean;
  isFocused(): boolean;
  isFullScreen(): boolean;
  /** Resolves when the system has done so. */
  leaveFullScreen(): Promise<void>;
  /** In the window's normal state, also while it is maximized or minimized. */
  bounds(): Rect;
  setBounds(bounds: Partial<Rect>): void;
  /** Asks "close" listeners first. */
  close(): void;
  /** Closes the window without asking the "close" listeners. The page can still save. */
  destroy(): void;
  alive(): boolean;
  on(event: "ready" | "show" | "focus" | "blur" | "moved" | "resized" | "closed", listener: () => void): Off;
  on(event: "close", listener: (event: Holdable) => void): Off;
}

/** What a window shows. It outlives reloads and lost sockets. */
export interface Page {
  readonly id: number;
  url(): string;
  load(url: string): Promise<void>;
  reload(): void;
  /** Events to one page arrive in order; they wait while it reloads. */
  send(channel: string, ...args: unknown[]): void;
  /** Runs a script's text in the page and gives its value back. For pages without a bridge, such as a splash. */
  run(script: string): Promise<unknown>;
  alive(): boolean;
  on(event: "loaded" | "closed", listener: () => void): Off;
  on(event: "failed", listener: (reason: string) => void): Off;
  /** The page's process or the whole browser ended unasked. `load`, or showing the window, brings it back. */
  on(event: "gone", listener: (end: { reason: string; exitCode: number }) => void): Off;
  /** A link or a script wanted to open an address outside the application. The page has stayed where it is. */
  on(event: "leave", listener: (url: string) => void): Off;
}

// --- Panels ------------------------------------------------------------------------------------------------------------

/** Small opaque windows without a frame, above all others. They keep no program alive and carry no dialogs. */
export interface Panels {
  available(): boolean;
  /**
   * A hidden panel whose page has loaded. The focus is back where it was. Fails for an indicator that could take the focus or a
   * click; an input panel is then a small ordinary window.
   */
  create(options: PanelOptions): Promise<Panel>;
}

/** An input panel takes the focus when it is shown. An indicator never does, and lets clicks through. */
export type PanelKind = "input" | "indicator";

export interface PanelOptions extends Pick<WindowOptions, "url" | "width" | "height" | "bridgeScript"> {
  kind: PanelKind;
  /** As "#rrggbb". */
  background: string;
  /** Of the text of `setText`, as "#rrggbb". */
  color?: string;
}

export interface Panel {
  /** Null for an indicator on macOS, which shows only its background and the text of `setText`. */
  readonly page: Page | null;
  /** Also moves one that is shown. It may be as thin as a line: what is seen is then its page's top left corner. */
  show(place: Rect): Promise<void>;
  hide(): void;
  /** For a panel without a page. */
  setText(text: string): void;
  isVisible(): boolean;
  /** False once the panel is closed or its browser has ended. The owner must then create another one. */
  alive(): boolean;
  destroy(): void;
}

// --- Requests ----------------------------------------------------------------------------------------------------------

/** Who sent a request. Known from the connection, never from the message. */
export interface Caller {
  readonly page: Page;
  readonly window: HostWindow;
}

export interface Channel {
  /** The reply, or the error's kind and message, goes back to the page. A second handler for a name throws. */
  handle(name: string, handler: (from: Caller, ...args: unknown[]) => unknown): Off;
  /** Answers while the page stands still, also while it unloads. For small work only. */
  handleSync(name: string, handler: (from: Caller, value: unknown) => unknown): Off;
  /** One-way messages of pages. */
  on(name: string, listener: (from: Caller, ...args: unknown[]) => void): Off;
  /** What pages ask or tell waits until the returned function is called: a page may open before its services are there. */
  hold(): Off;
  /** Text for a request that nobody handles; the default names the channel. */
  setMissingHandlerMessage(message: string): void;
}

// --- Other processes ---------------------------------------------------------------------------------------------------

export interface Utility {
  /** Runs a TypeScript or JavaScript file in a process of its own. What it prints is lost when it `isSilent`. */
  fork(entry: string, options: { name: string; env: Record<string, string>; isSilent?: boolean }): Child;
  /** Two joined ends. Either can be handed to a child with `post`. */
  createChannel(): [Port, Port];
}

export interface Child {
  readonly pid: number | undefined;
  post(value: unknown, ports?: Port[]): void;
  /** Ends the process and what it started. */
  kill(): void;
  on(event: "spawn", listener: () => void): Off;
  on(event: "message", listener: (value: unknown, ports: Port[]) => void): Off;
  on(event: "exit", listener: (code: number | null) => void): Off;
  on(event: "error", listener: (error: Error) => void): Off;
}

/** Values arrive as they were sent and in order; they wait until the receiver calls `start`. */
export interface Port {
  post(value: unknown): void;
  start(): void;
  close(): void;
  on(event: "message", listener: (value: unknown) => void): Off;
  on(event: "close", listener: () => void): Off;
}

// --- Local files -------------------------------------------------------------------------------------------------------

export interface LocalFiles {
  /** "velmora-file://TOKEN/path" as an address that a page can load, with an origin of its own. */
  toPage(url: string): string;
  fromPage(url: string): string;
  /**
   * Answers requests for these addresses, each as it was sent: parsing it would hide where a path with ".." leads. The host
   * adds byte ranges, types and safety headers.
   */
  serve(answer: (address: string) => Promise<FileAnswer>): void;
}

export type FileAnswer =
  { status: 200; file: string; contentType?: string } | { status: 400 | 403 | 404 | 500; message?: string };

// --- Pictures of documents ---------------------------------------------------------------------------------------------

export interface Capture {
  /** Lays a document out, unseen and at this width. The address is that of a local file, as `toPage` gives it. */
  open(url: string, width: number): Promise<CapturedPage>;
  /** Ends the browser behind it. The next document starts another. */
  end(): Promise<void>;
}

export interface CapturedPage extends AsyncDisposable {
  /** The document's height, measured after its fonts and pictures have loaded, or after a time limit. */
  readonly height: number;
  /** A stretch of the document as a PNG, with `scale` pixels for each of the document's. */
  capture(part: { top: number; height: number; scale: number }): Promise<Buffer>;
}

// --- The system's desktop ----------------------------------------------------------------------------------------------

export interface Secrets {
  available(): boolean;
  backend(): "keyring" | "key-file" | "none";
  /** Throws without a usable key; a missing or damaged key is never replaced by a new one. */
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface OpenDialogOptions {
  title?: string;
  defaultPath?: string;
  filters?: FileFilter[];
  folders?: boolean;
  multiple?: boolean;
}

export interface Dialogs {
  /** Chosen paths; none when the person cancels. */
  open(options: OpenDialogOptions, parent?: HostWindow): Promise<string[]>;
  save(
    options: { title?: string; defaultPath?: string; filters?: FileFilter[] },
    parent?: HostWindow,
  ): Promise<string | null>;
  /** The index of the chosen button. */
  message(
    options: {
      type?: "info" | "warning" | "error" | "question";
      title?: string;
      message: string;
      detail?: string;
      buttons?: string[];
      cancelId?: number;
    },
    parent?: HostWindow,
  ): Promise<number>;
  /** Works without any window, and before the browser runs. */
  errorBox(title: string, message: string): Promise<void>;
}

export interface Clipboard {
  available(): boolean;
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  /** PNG bytes. */
  readImage(): Promise<Uint8Array | null>;
  writeImage(png: Uint8Array): Promise<void>;
  /** One form of what it holds: the text, else the image, else HTML or RTF. It cannot be given more at once. */
  snapshot(): Promise<ClipboardContent | null>;
  /** Null empties it. */
  restore(content: ClipboardContent | null): Promise<void>;
}

export type ClipboardContent = { form: "text" | "html" | "rtf"; text: string } | { form: "image"; png: Uint8Array };

export interface Paste {
  available(): boolean;
  /** Presses the keys for pasting in the application that has the focus. Fails with a text for the person. */
  press(): Promise<void>;
}

export interface Shortcuts {
  available(): boolean;
  /**
   * Takes a combination such as "CommandOrControl+Shift+P" from all other applications, at the longest until this process ends.
   * Null when the system refuses; fails for a text that is no combination.
   */
  register(accelerator: string, onPress: () => unknown): Promise<Off | null>;
}

export interface Pointer {
  available(): boolean;
  /** The display nearest to the mouse pointer, else the primary one. Null while no page is open that could tell. */
  display(): Promise<Display | null>;
}

export interface Notify {
  available(): boolean;
  show(notice: { title: string; body: string; silent?: boolean }, onClick?: () => void): void;
}

export interface ApplicationMenu {
  available(): boolean;
  set(menus: readonly Menu[]): void;
}

export interface Menu {
  label: string;
  items: MenuItem[];
}

export interface MenuItem {
  /** What the system itself does, such as "copy". */
  role?: string;
  /** Else the event that the focused window's page gets. */
  event?: string;
  label?: string;
  /** Such as "CmdOrCtrl+W". */
  accelerator?: string;
}

export interface Tray {
  /** Null where the desktop has no place for an icon. */
  open(options: TrayOptions): Promise<{ close(): void } | null>;
  /** Whether an icon is there now, through which the program can be reached and ended. */
  isShown(): boolean;
}

export interface Badge {
  /** The number on the program's icon; 0 takes it away. False where the desktop shows none. */
  set(count: number, window: HostWindow): Promise<boolean>;
}

export interface TrayOptions {
  id: string;
  title: string;
  /** A PNG file; on Windows an ICO file. */
  icon: string;
  /** Asked each time somebody opens the menu. */
  menu(): TrayEntry[];
  /** Called for a click, on systems where that doesn't open the menu. */
  onClick(): void;
  /** The icon has gone without being closed. */
  onLost?(): void;
}

/** Without a label it is a line between others. */
export interface TrayEntry {
  label?: string;
  disabled?: boolean;
  onClick?(): void;
  entries?: TrayEntry[];
}

export interface Displays {
  /** The primary display first. */
  all(): Promise<Display[]>;
}

export interface Display {
  bounds: Rect;
  workArea: Rect;
  primary: boolean;
  scale: number;
}

/** The person's own folders, wherever they have moved them. Each exists when it is told. */
export interface Folders {
  downloads(): Promise<string>;
  desktop(): Promise<string>;
}

export interface Power {
  /** The computer has woken from sleep, or its screen has been unlocked. */
  on(event: "resume" | "unlock", listener: () => void): Off;
  /** Since the last input. Zero for the first two minutes, and where the system doesn't tell. */
  idleSeconds(): number;
  /** Keeps the computer from sleeping, at the longest until this process ends. The display may still go off. */
  keepAwake(): SleepBlocker;
}

export interface SleepBlocker {
  /** False once it is released, or has turned out not to work on this system. */
  isHeld(): boolean;
  release(): void;
}

export interface Shell {
  /** "" when it worked, else the reason. */
  openPath(path: string): Promise<string>;
  openExternal(url: string): Promise<void>;
  showInFolder(path: string): void;
  trash(path: string): Promise<void>;
  prefersDark(): boolean;
  onColorSchemeChange(listener: (dark: boolean) => void): Off;
}

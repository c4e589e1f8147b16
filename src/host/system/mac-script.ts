// Runs a fixed script with access to the windows and menus of macOS. Data is sent to it as lines of JSON and is never
// part of its text. It ends when its input is closed, even if the core was killed.
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";

export interface Helper<Message> {
  post(message: Message): void;
  end(): void;
}

export interface HelperListeners<Message> {
  onMessage?(message: Message): void;
  /** Called once when the script has ended for any reason. */
  onEnd(): void;
}

/** The script must define `onMessage(message)`, and can call `tell(message)`. */
export type StartMacScript = <Sent, Heard>(script: string, listeners: HelperListeners<Heard>) => Helper<Sent>;

const BEFORE = `
ObjC.import("Cocoa");
ObjC.import("stdlib");
const application = $.NSApplication.sharedApplication;
application.setActivationPolicy($.NSApplicationActivationPolicyAccessory);
function tell(message) {
  $.NSFileHandle.fileHandleWithStandardOutput.writeData($(JSON.stringify(message) + "\\n").dataUsingEncoding($.NSUTF8StringEncoding));
}`;

const AFTER = `
const input = $.NSFileHandle.fileHandleWithStandardInput;
let unread = "";
ObjC.registerSubclass({
  name: "VelmoraInput",
  methods: {
    "read:": {
      types: ["void", ["id"]],
      implementation() {
        const data = input.availableData;
        if (Number(data.length) === 0) $.exit(0);
        const lines = (unread + $.NSString.alloc.initWithDataEncoding(data, $.NSUTF8StringEncoding).js).split("\\n");
        unread = lines.pop();
        input.waitForDataInBackgroundAndNotifyForModes($([$.NSDefaultRunLoopMode, $.NSEventTrackingRunLoopMode]));
        for (const line of lines) onMessage(JSON.parse(line));
      },
    },
  },
});
const reader = $.VelmoraInput.alloc.init;
$.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(reader, "read:", $.NSFileHandleDataAvailableNotification, input);
input.waitForDataInBackgroundAndNotify;
application.run;`;

export function macScriptStarter(start = spawn): StartMacScript {
  return (script, { onMessage, onEnd }) => {
    const child = start("/usr/bin/osascript", ["-l", "JavaScript", "-e", BEFORE + script + AFTER], {
      stdio: ["pipe", "pipe", "inherit"],
    });
    // "close" follows both of these events.
    child.on("error", (error) => console.warn("[host] osascript cannot be started:", error.message));
    child.stdin.on("error", () => {});
    child.once("close", onEnd);
    createInterface({ input: child.stdout }).on("line", (line) => {
      if (line.startsWith("{")) onMessage?.(JSON.parse(line));
    });
    return {
      post: (message) => void child.stdin.write(`${asciiJson(message)}\n`),
      end: () => void child.kill(),
    };
  };
}

/** Contains only ASCII, since the script may read a part of a line that ends in the middle of another character. */
function asciiJson(value: unknown): string {
  const toEscape = (unit: string) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`;
  return JSON.stringify(value).replace(/[\u007f-\uffff]/g, toEscape);
}

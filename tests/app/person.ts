// The actions of a person in the main window, using its visible texts:
//
//   const lin = personAt(app);
//   await lin.openWorkspace("/home/lin/website");
//   await lin.say("把标题改成红色");
//   await lin.sees("工作当前未运行", "把标题改成红色");
import type { Locator } from "playwright-core";
import type { App } from "./index.ts";

type SessionStatus = "工作进行中" | "工作等你确认" | "工作已完成" | "工作当前未运行";

export interface Person {
  /** Returns the button with exactly this name. */
  button(name: string): Locator;
  readonly composer: Locator;
  readonly conversation: Locator;
  /** Returns a message or an answer in the conversation. */
  message(role: "user" | "assistant", text?: string): Locator;
  /** Creates a workspace from a folder, with its first session. */
  openWorkspace(folder: string): Promise<void>;
  chooseModel(id: string): Promise<void>;
  newSession(): Promise<void>;
  write(text: string): Promise<void>;
  say(text: string): Promise<void>;
  /** Waits until the list shows the session with this status. The local service uses the first message as its title. */
  sees(status: SessionStatus, title: string): Promise<void>;
  /** Returns all visible messages and answers in their order. The steps of finished answers are collapsed. */
  reads(): Promise<string[]>;
}

export function personAt(app: App): Person {
  const person: Person = {
    button: (name) => app.page.getByRole("button", { name, exact: true }),
    get composer() {
      return app.page.getByRole("textbox", { name: "交代工作" });
    },
    get conversation() {
      return app.page.getByRole("log");
    },
    message: (role, hasText) => app.page.locator(`[data-message-role="${role}"]`).filter({ hasText }),
    async openWorkspace(folder) {
      await person.button("管理项目").click();
      await person.button("从本地文件夹创建项目").click();
      const path = app.page.getByLabel("文件夹", { exact: true });
      await path.fill(folder);
      await path.press("Enter");
      await person.button("选择").click();
      await app.page
        .getByRole("button", { name: "选择这项工作的项目" })
        .getByText(folder.split(/[/\\]/).at(-1)!)
        .waitFor();
    },
    async chooseModel(id) {
      await person.button("模型与运行设置").click();
      await person.button(`使用 ${id}`).click();
      await app.page.keyboard.press("Escape");
    },
    async newSession() {
      await person.button("新工作").click();
      await app.page.getByRole("heading", { name: "你想让Velmora做什么？" }).waitFor();
    },
    async write(text) {
      await person.composer.click();
      await app.page.keyboard.insertText(text);
    },
    async say(text) {
      await person.write(text);
      await app.page.keyboard.press("Enter");
    },
    sees: (status, title) => person.button(`${status} ${title}`).waitFor(),
    async reads() {
      // The content of older messages is rendered last.
      await person.conversation.locator("[data-empty-row]").first().waitFor({ state: "detached" });
      const texts = await person.conversation.locator("[data-message-role] .markdown").allInnerTexts();
      return texts.map((text) => text.trim());
    },
  };
  return person;
}

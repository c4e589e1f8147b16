// Shows a reminder when a run has ended or is waiting for the person. A click on it opens the session.
import type { BrowserClosedNotice, BrowserState } from "@velmora/shared/types/managed-browser.ts";
import type { ReminderKind } from "@velmora/shared/types/settings.ts";
import type { SessionStreamEvent } from "../../rules/stream-events.ts";
import { showDesktopNotification } from "../../settings/reminders/desktop-notification.ts";
import { setMember } from "../../state/collections.ts";
import {
  notificationSoundEnabledAtom,
  notificationSoundsAtom,
  notificationsEnabledAtom,
} from "../../state/preferences.ts";
import { browserNoticeSessionsAtom } from "../../state/requests.ts";
import { type ListenerContext, titleOfSession } from "./listener-context.ts";

type RequestEvent = Extract<
  SessionStreamEvent,
  { type: "permission_request" | "ask_user_request" | "exit_plan_mode_request" }
>;

/** This reminder is shown even if the window has the focus, because the session can't continue without an answer. */
export function remindOfRequest(context: ListenerContext, sessionId: string, event: RequestEvent): void {
  const { title, text, kind } = describeRequest(event);
  remind(context, sessionId, title, text, kind, true);
}

/** The notice itself is only shown in its session, and another one may be open. */
export function followBrowserNotice(context: ListenerContext, change: BrowserState | BrowserClosedNotice): void {
  const { store } = context;
  const { sessionId } = change;
  const isWaiting = "awaitsConsent" in change && change.awaitsConsent;
  if (isWaiting === store.get(browserNoticeSessionsAtom).has(sessionId)) return;
  store.set(browserNoticeSessionsAtom, (ids) => setMember(ids, sessionId, isWaiting));
  if (isWaiting)
    remind(context, sessionId, "需要你确认", "首次使用内置浏览器，请阅读风险告知", "permissionRequest", true);
}

export function remindOfCompletion(context: ListenerContext, sessionId: string): void {
  remind(context, sessionId, "Agent 任务完成", "任务已完成", "taskComplete", false);
}

export function remindOfFailure(
  context: ListenerContext,
  sessionId: string,
  reason = "任务执行过程中发生错误。",
): void {
  remind(context, sessionId, "Agent 任务没有完成", reason, "taskComplete", false);
}

function describeRequest(event: RequestEvent): { title: string; text: string; kind: ReminderKind } {
  switch (event.type) {
    case "permission_request": {
      const { toolName } = event.request;
      const text = toolName ? `Agent 请求使用工具: ${toolName}` : "Agent 需要你的权限确认";
      return { title: "需要权限确认", text, kind: "permissionRequest" };
    }
    case "ask_user_request": {
      const text = event.request.questions[0]?.question || "Agent 有问题需要你回答";
      return { title: "Agent 需要你的输入", text, kind: "permissionRequest" };
    }
    case "exit_plan_mode_request":
      return { title: "Agent 计划待审批", text: "Agent 已完成计划，等待你的审批", kind: "exitPlanMode" };
  }
}

function remind(
  context: ListenerContext,
  sessionId: string,
  title: string,
  text: string,
  soundType: ReminderKind,
  force: boolean,
): void {
  const { store } = context;
  const enabled = store.get(notificationsEnabledAtom);
  const sessionTitle = titleOfSession(context, sessionId);
  showDesktopNotification(title, `[${sessionTitle}] ${text}`, enabled, {
    force,
    playSound: enabled && store.get(notificationSoundEnabledAtom),
    soundType,
    sounds: store.get(notificationSoundsAtom),
    onNavigate: () => void pageBridge.windowOpenWork({ sessionId, title: sessionTitle }),
  });
}

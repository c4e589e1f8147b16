// The setting for the Feishu chat that receives the results of a task.
import type { AutomationNotificationTarget } from "@velmora/shared/types/automation.ts";
import type { FeishuChatBinding } from "@velmora/shared/types/chat-bridges.ts";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { Choice } from "../ui/choice.tsx";
import { SwitchField } from "./form-parts.tsx";
import type { TaskForm } from "./task-form.ts";

const NO_CHAT = "__none__";
const NO_CHAT_YET = "先在“工作偏好”的“手机与消息”里接通飞书，再在飞书里给你的消息伙伴发一条消息。";

const TRIGGERS = [
  { value: "always", label: "成功或失败都通知" },
  { value: "success", label: "仅成功时通知" },
  { value: "error", label: "仅失败时通知" },
] as const;

export function FeishuDelivery({ form }: { form: TaskForm }) {
  const bindings = useFeishuBindings();
  const target = form.draft.notificationTargets?.find(({ type }) => type === "feishu");
  const bindingOf = (key: string) => bindings.find((binding) => feishuBindingKey(binding) === key);
  const chosen = target && bindingOf(feishuBindingKey(target));
  const deliverTo = ({ botId, chatId }: Chat, trigger = target?.trigger ?? "always") =>
    form.change({ notificationTargets: [{ type: "feishu", enabled: true, trigger, botId, chatId }] });
  const turn = (on: boolean) => {
    if (!on) form.change({ notificationTargets: [] });
    else if (bindings[0]) deliverTo(target ?? bindings[0]);
    else toast.error("还没有关联的飞书聊天", { description: NO_CHAT_YET });
  };
  return (
    <div className="flex flex-col gap-2">
      <SwitchField
        label="飞书通知"
        note="任务结束后把结果发到已关联的飞书聊天"
        on={target?.enabled ?? false}
        onChange={turn}
      />
      {target?.enabled && (
        <>
          <Choice
            aria-label="飞书聊天"
            value={chosen ? feishuBindingKey(chosen) : NO_CHAT}
            options={[
              { value: NO_CHAT, label: bindings.length > 0 ? "选择飞书聊天" : "还没有关联的飞书聊天", disabled: true },
              ...bindings.map((binding) => ({
                value: feishuBindingKey(binding),
                label: formatFeishuBindingLabel(binding),
              })),
            ]}
            onChange={(key) => deliverTo(bindingOf(key) ?? target)}
          />
          <Choice
            aria-label="通知时机"
            value={target.trigger}
            options={TRIGGERS}
            onChange={(trigger) => deliverTo(target, trigger)}
          />
        </>
      )}
    </div>
  );
}

type Chat = Pick<AutomationNotificationTarget, "botId" | "chatId">;

const feishuBindingKey = ({ botId, chatId }: Chat) => `${botId}::${chatId}`;

function formatFeishuBindingLabel({ chatType, groupName, botId }: FeishuChatBinding): string {
  return `${chatType === "group" ? groupName || "未命名群聊" : "飞书单聊"} · ${botId.slice(0, 8)}`;
}

function useFeishuBindings(): FeishuChatBinding[] {
  const [bindings, setBindings] = useState<FeishuChatBinding[]>([]);
  useEffect(() => {
    const read = () =>
      pageBridge.listFeishuBindings().then(
        (all) => setBindings(all.filter(({ archived }) => !archived)),
        (error) => console.error("[定时任务] 获取飞书绑定失败:", error),
      );
    void read();
    // The person writes to the bot while this page is open, as it asks for.
    return pageBridge.onBotsChanged(read);
  }, []);
  return bindings;
}

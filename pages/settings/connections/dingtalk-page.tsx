// The page for DingTalk bots, with a guide for creating their app.
import { BOT_LINKS } from "@velmora/shared/config/bot-addresses.ts";
import { useAtomValue } from "jotai";
import { Plus } from "lucide-react";
import { toast } from "sonner";
import { Button } from "../../ui/button.tsx";
import { reportFailure } from "../../ui/failures.ts";
import { Note } from "../../ui/note.tsx";
import { SettingsSection } from "../../ui/settings-layout.tsx";
import { ADMISSION_STEP, BotCard } from "./bot-card.tsx";
import { aboutBot, type Bot, DINGTALK_PLATFORM, START_FAILED, useBots } from "./bot-platforms.ts";
import { dingTalkBotStatusesAtom } from "./bot-statuses.ts";
import { Empty, ExternalLinkButton, type GuideStep, GuideSteps, Loading } from "./connection-parts.tsx";

const STEPS: readonly GuideStep[] = [
  {
    title: "新建钉钉内部应用",
    text: (
      <p>
        <ExternalLinkButton url={BOT_LINKS.dingtalkConsole}>打开钉钉应用平台</ExternalLinkButton>
        ，点「创建应用」，选择「企业内部开发」，再填好应用的名称和介绍。
      </p>
    ),
  },
  {
    title: "找到连接所需的信息",
    text: "在应用的「凭证与基础信息」里找到 Client ID (AppKey) 和 Client Secret (AppSecret)，填到上方的连接里。",
  },
  {
    title: "打开应用的消息能力，再记下连接信息",
    text: "在「应用能力」里开启机器人。回到Velmora先点「记下连接信息」，等状态变成「连接就绪」，然后才到钉钉那边把事件订阅设为 Stream 模式。",
  },
  {
    title: "允许收发消息，再发布应用",
    text: "在「权限管理」里允许收发消息和管理群，发布一个版本，并请企业管理员审批通过。",
  },
  ADMISSION_STEP,
];

export function DingTalkConnectionPage() {
  const { bots, reload, addBlank } = useBots(DINGTALK_PLATFORM);
  const statuses = useAtomValue(dingTalkBotStatusesAtom);
  if (!bots) return <Loading />;
  return (
    <>
      <SettingsSection
        title="我的钉钉连接"
        description="管理多个钉钉消息伙伴，在聊天里可用 /workspace 和 /model 选择项目和模型"
        action={
          <Button variant="outline" size="sm" onClick={addBlank}>
            <Plus />
            加入一个消息连接
          </Button>
        }
      >
        {bots.length === 0 && <Empty>还没有配置钉钉消息伙伴。点击「加入一个消息连接」开始。</Empty>}
        {bots.map((bot) => (
          <BotCard
            key={bot.id}
            platform={DINGTALK_PLATFORM}
            bot={bot}
            state={statuses[bot.id]}
            onStart={start}
            onStop={({ id }) => pageBridge.stopDingTalkBot(id)}
            onChanged={reload}
          />
        ))}
      </SettingsSection>
      <SettingsSection title="准备你的钉钉连接" description="在钉钉应用平台按这些步骤准备内部应用。">
        <GuideSteps steps={STEPS} />
        <Note tone="caution">
          <b className="font-medium">连接前请留意：</b>
          配置事件订阅前，必须先在Velmora中保存凭证并确认 Stream 连接成功，否则钉钉后台会提示「Stream 模式接入失败」。
        </Note>
      </SettingsSection>
    </>
  );
}

async function start({ id, name }: Bot): Promise<void> {
  if (await reportFailure(pageBridge.startDingTalkBot(id), START_FAILED)) toast.success(aboutBot(name, "启动中..."));
}

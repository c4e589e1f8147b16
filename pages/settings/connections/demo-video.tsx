// A video that shows how to connect a Feishu bot. It collapses when a bot is connected.
import { useAtomValue } from "jotai";
import { Video } from "lucide-react";
import { useState } from "react";
import { SettingsCard, SettingsSection } from "../../ui/settings-layout.tsx";
import { aggregateBotStatus, feishuBotStatusesAtom } from "./bot-statuses.ts";
import { FoldToggle } from "./connection-parts.tsx";
import { resolveDemoVideoEmbed } from "./demo-video-embed.ts";

/** Without a URL, the section isn't shown. */
const DEMO_VIDEO = {
  url: "",
  title: "飞书消息伙伴配置视频教程",
  description: "跟着视频一步步配，3 分钟内完成飞书消息伙伴接入",
};

const PLAYER = "aspect-video w-full rounded-md";

export function ConnectionDemoVideo() {
  const isConnected = aggregateBotStatus(useAtomValue(feishuBotStatusesAtom)) === "connected";
  const [isOpen, setOpen] = useState(true);
  const [hasFolded, setHasFolded] = useState(false);
  if (isConnected && !hasFolded) {
    setHasFolded(true);
    setOpen(false);
  }
  const embed = resolveDemoVideoEmbed(DEMO_VIDEO.url);
  if (!embed) return null;

  const title = (
    <span className="flex items-center gap-1.5">
      <Video className="size-4" />
      {DEMO_VIDEO.title}
    </span>
  );
  return (
    <SettingsSection title={title} description={DEMO_VIDEO.description}>
      <SettingsCard divided={false} className="space-y-3 p-4">
        <FoldToggle isOpen={isOpen} onChange={setOpen} labels={["看一段连接演示（约三分钟）", "暂时收起演示"]} />
        {isOpen && embed.kind === "frame" && (
          <iframe
            src={embed.url}
            title={DEMO_VIDEO.title}
            className={PLAYER}
            allowFullScreen
            allow="accelerometer; autoplay; clipboard-write; encrypted-media; fullscreen; gyroscope; picture-in-picture"
            referrerPolicy="no-referrer"
            sandbox="allow-scripts allow-same-origin allow-presentation allow-popups"
          />
        )}
        {isOpen && embed.kind === "video" && (
          // biome-ignore lint/a11y/useMediaCaption: the guide below contains the same information
          <video src={embed.url} className={PLAYER} controls preload="metadata" />
        )}
      </SettingsCard>
    </SettingsSection>
  );
}

import { useEffect, useState } from "react";
import { PreferenceChoice, PreferenceField, PreferenceGroup } from "./preference-fields.tsx";
import { savePreference } from "./save-preference.ts";

const DEFAULT_DAYS = 7;
const CHOICES = [0, 7, 14, 30, 60].map((days) => ({ value: String(days), label: days ? `${days} 天后` : "由我收起" }));

/** After how many days the core archives a work. It does so at its start, and once a day. */
export default function AutoArchiveSection() {
  const [days, setDays] = useState<number>();
  useEffect(() => {
    pageBridge.getSettings().then(
      ({ archiveAfterDays }) => setDays((chosen) => chosen ?? archiveAfterDays),
      (error) => console.error("[工作整理] 读取设置失败:", error),
    );
  }, []);
  const choose = (archiveAfterDays: number) => {
    setDays(archiveAfterDays);
    void savePreference({ archiveAfterDays }, "[工作整理] 更新自动收起设置失败");
  };
  return (
    <PreferenceGroup title="让旧工作自动收好" description="超过选定天数没有更新的工作会自动收起，置顶工作始终留着。">
      <PreferenceField label="多久没有更新就收起">
        <PreferenceChoice
          label="多久没有更新就收起"
          value={String(days ?? DEFAULT_DAYS)}
          options={CHOICES}
          onChange={(value) => choose(Number(value))}
        />
      </PreferenceField>
    </PreferenceGroup>
  );
}

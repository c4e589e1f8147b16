import { useAtom } from "jotai";
import { settingAtom } from "../../state/settings.ts";
import { PreferenceChoice, PreferenceField, PreferenceGroup } from "./preference-fields.tsx";

const CHOICES = [0, 7, 14, 30, 60].map((days) => ({ value: String(days), label: days ? `${days} 天后` : "由我归档" }));

/**
 * The setting for the number of days after which the core archives a session. It checks at the start and once a day.
 */
export default function AutoArchiveSection() {
  const [days, setDays] = useAtom(settingAtom("archiveAfterDays"));
  return (
    <PreferenceGroup title="自动归档旧工作" description="超过选定天数没有更新的工作会自动归档，置顶工作始终留着。">
      <PreferenceField label="多久没有更新就归档">
        <PreferenceChoice
          label="多久没有更新就归档"
          value={String(days)}
          options={CHOICES}
          onChange={(value) => setDays(Number(value))}
        />
      </PreferenceField>
    </PreferenceGroup>
  );
}

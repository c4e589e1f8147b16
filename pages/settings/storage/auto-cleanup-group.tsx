import { useEffect, useState } from "react";
import { Choice } from "../../ui/choice.tsx";
import { Switch } from "../../ui/switch.tsx";
import { PreferenceField, PreferenceGroup } from "../preferences/preference-fields.tsx";
import { savePreference } from "../preferences/save-preference.ts";

const TEMP_LABEL = "打开Velmora时收拾临时资料";
const ARCHIVE_LABEL = "清理已归档工作数据";
const DAYS = [0, 7, 30, 90].map((days) => ({ value: String(days), label: days ? `${days} 天之后` : "由我决定" }));
const SAVE_FAILED = "[存储管理] 保存设置失败";

/** What the next start clears away. */
export function AutoCleanupGroup() {
  const [clearsTemp, setClearsTemp] = useState(true);
  const [days, setDays] = useState(0);
  useEffect(() => {
    pageBridge
      .getSettings()
      .then(({ autoCleanupTempOnStart, autoCleanupArchivedDays = 0 }) => {
        setClearsTemp(autoCleanupTempOnStart !== false);
        setDays(autoCleanupArchivedDays);
      })
      .catch((error) => console.error("[存储管理] 读取设置失败:", error));
  }, []);
  const switchTemp = (autoCleanupTempOnStart: boolean) => {
    setClearsTemp(autoCleanupTempOnStart);
    void savePreference({ autoCleanupTempOnStart }, SAVE_FAILED);
  };
  const chooseDays = (value: string) => {
    setDays(Number(value));
    void savePreference({ autoCleanupArchivedDays: Number(value) }, SAVE_FAILED);
  };
  return (
    <PreferenceGroup title="自动腾出空间" description="选好打开Velmora时怎样收拾空间，旧工作何时清理。">
      <PreferenceField label={TEMP_LABEL} description="每次打开Velmora时，清掉不再需要的预览和安装缓存">
        <Switch label={TEMP_LABEL} on={clearsTemp} onChange={switchTemp} className="personal-pref-switch" />
      </PreferenceField>
      <PreferenceField label={ARCHIVE_LABEL} description="自动清理超过指定天数的已归档工作消息和 工作支持资料">
        <Choice
          aria-label={ARCHIVE_LABEL}
          value={String(days)}
          options={DAYS}
          onChange={chooseDays}
          className="h-8 w-32 text-xs"
        />
      </PreferenceField>
    </PreferenceGroup>
  );
}

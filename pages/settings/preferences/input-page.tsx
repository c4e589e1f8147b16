import { PreferenceGroup, PreferenceToggles } from "./preference-fields.tsx";

export default function InputPage() {
  return (
    <PreferenceGroup title="对话与输入" description="让交代工作、粘贴资料和翻阅内容更顺手。">
      <PreferenceToggles page="input" />
    </PreferenceGroup>
  );
}

// The model picker for everything except the composer of a session: a button that opens a dialog with the models.
import type { ModelProvider } from "@velmora/shared/types/model-channel.ts";
import { getModelRecommendation } from "@velmora/shared/utils/models/model-recommendations.ts";
import { useAtom, useAtomValue, useStore } from "jotai";
import { ChevronDown, Cpu } from "lucide-react";
import { useEffect, useState } from "react";
import { useModelChannelReload } from "../conversation/composer/models/model-channel-reload.ts";
import { listEnabledModelEntries, type ModelEntry } from "../conversation/composer/models/model-entries.ts";
import { Badge, ModelSearch } from "../conversation/composer/models/model-list.tsx";
import type { ModelChoice } from "../rules/model-channels.ts";
import { selectedChatModelAtom } from "../state/chat.ts";
import { modelChannelsAtom, modelChannelsLoadedAtom, modelPickerOpenAtom } from "../state/models.ts";
import { Button } from "../ui/button.tsx";
import { classNames } from "../ui/class-names.ts";
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from "../ui/dialog.tsx";
import { ModelLogo } from "../ui/model-logo.tsx";
import { Tooltip } from "../ui/tooltip.tsx";
import { useOptionalConversationId, useOptionalConversationModel } from "./conversation-settings.ts";

interface DefaultModelPickerProps {
  filterChannelId?: string;
  filterChannelIds?: readonly string[];
  excludedProviders?: readonly ModelProvider[];
  /** If undefined, the model of the surrounding chat is shown. */
  externalSelectedModel?: ModelChoice | null;
  /** If undefined, the selected model is used for the surrounding chat and for new chats. */
  onModelSelect?: (entry: ModelEntry) => void;
  /** Whether it opens together with the model picker of the session's composer. */
  useSharedOpenState?: boolean;
  className?: string;
}

export function DefaultModelPicker(props: DefaultModelPickerProps) {
  const { filterChannelId, filterChannelIds, excludedProviders = [], onModelSelect, className } = props;
  const [own, shared] = [useState(false), useAtom(modelPickerOpenAtom)];
  const [isOpen, setIsOpen] = props.useSharedOpenState ? shared : own;
  const areLoaded = useAtomValue(modelChannelsLoadedAtom);
  const channels = useAtomValue(modelChannelsAtom).filter(
    ({ id, provider }) =>
      (!filterChannelId || id === filterChannelId) &&
      (!filterChannelIds || filterChannelIds.includes(id)) &&
      !excludedProviders.includes(provider),
  );
  const entries = listEnabledModelEntries(channels);
  const [chatModel, selectForChat] = useChatModel();
  const selection = props.externalSelectedModel ?? chatModel;
  const shown = useShownEntry(entries, selection);
  const channel = channels.find(({ id }) => id === selection?.channelId);
  useModelChannelReload(isOpen || (selection !== null && !channel));

  if (areLoaded && entries.length === 0) {
    return (
      <span className="flex h-8 items-center gap-1.5 whitespace-nowrap px-2 text-ink-soft text-xs">
        <Cpu aria-hidden className="size-4" />
        暂无可用模型
      </span>
    );
  }
  const { trigger, expensive } = getModelRecommendation(shown?.modelId) ?? {};
  const select = (entry: ModelEntry) => {
    (onModelSelect ?? selectForChat)(entry);
    setIsOpen(false);
  };
  return (
    <Dialog open={isOpen} onOpenChange={setIsOpen}>
      <Tooltip content="Velmora" className={classNames((isOpen || !shown) && "hidden")}>
        <DialogTrigger asChild>
          <Button variant="ghost" size="sm" className={classNames("min-w-0 gap-1.5 px-2 font-normal", className)}>
            {shown ? <ModelLogo modelId={shown.modelId} provider={shown.provider} /> : <Cpu />}
            <span className="truncate text-ink">{shown?.modelName ?? "选择模型"}</span>
            {trigger && channel?.officialCloud && <Badge isWarning={expensive}>{trigger}</Badge>}
            <ChevronDown className="size-3.5" />
          </Button>
        </DialogTrigger>
      </Tooltip>
      <DialogContent hideClose aria-describedby={undefined} className="max-w-md p-3">
        <DialogTitle className="sr-only">选择模型</DialogTitle>
        <ModelSearch models={entries} selectedId={selection?.modelId} placeholder="搜索模型..." onSelect={select} />
      </DialogContent>
    </Dialog>
  );
}

/** The name of the model is kept while the list is being reloaded. */
function useShownEntry(entries: ModelEntry[], selection: ModelChoice | null): ModelEntry | undefined {
  const isSelected = (entry: ModelEntry | undefined) =>
    entry?.channelId === selection?.channelId && entry?.modelId === selection?.modelId;
  const found = entries.find(isSelected);
  const [last, setLast] = useState(found);
  // biome-ignore lint/correctness/useExhaustiveDependencies: entries are new objects in each render
  useEffect(() => setLast((known) => found ?? known), [found?.channelId, found?.modelId]);
  return found ?? (isSelected(last) ? last : undefined);
}

function useChatModel() {
  const store = useStore();
  const conversationId = useOptionalConversationId();
  const [model, setModel] = useOptionalConversationModel();
  const select = ({ channelId, modelId }: ModelChoice) => {
    setModel?.({ channelId, modelId });
    store.set(selectedChatModelAtom, { channelId, modelId });
    if (!conversationId) return;
    pageBridge
      .updateConversationModel(conversationId, modelId, channelId)
      .catch((error) => console.error("[ModelPicker] 保存对话模型失败:", error));
  };
  return [model, select] as const;
}

// Decides what the card of a failed reply says, and which actions it offers.
import type { SDKAssistantMessage } from "@velmora/shared/types/agent-message.ts";
import type { TypedErrorAction, TypedErrorActionKind } from "@velmora/shared/types/typed-error.ts";
import {
  CONTEXT_FULL_CODE,
  isTransientFailure,
  sayPlainly,
  TRANSIENT_FAILURE_TEXT,
} from "@velmora/shared/utils/errors/plain-failure.ts";
import {
  isThinkingSignatureError,
  THINKING_SIGNATURE_ERROR_CODE,
  THINKING_SIGNATURE_ERROR_MESSAGE,
  THINKING_SIGNATURE_ERROR_TITLE,
} from "@velmora/shared/utils/errors/thinking-signature.ts";

export const CONTENT_REVIEW_CODE = "content_review_required";
const UNKNOWN_ERROR = "未知错误";

export type RecoveryAction = Pick<TypedErrorAction, "label" | "action" | "payload"> & { tooltip?: string };

/** The actions that are available where the error is shown. All others are left out. */
export type RecoveryKinds = ReadonlySet<TypedErrorActionKind>;

export interface Failure {
  code?: string;
  /** The original message of the provider or the run. */
  raw: string;
  title?: string;
  text: string;
  isTransient: boolean;
  /** Shown when the person expands the card. */
  details: string[];
  /** The best one comes first. */
  actions: RecoveryAction[];
}

export function describeFailure(message: SDKAssistantMessage, offered: RecoveryKinds): Failure {
  const offer = (actions: RecoveryAction[]) => actions.filter(({ action }) => offered.has(action));
  const raw = message.error?.message ?? UNKNOWN_ERROR;
  const code = typeof message._errorCode === "string" ? message._errorCode : undefined;
  const ownTitle = typeof message._errorTitle === "string" ? message._errorTitle : undefined;
  const ownDetails = Array.isArray(message._errorDetails) ? message._errorDetails : [];
  const ownActions = Array.isArray(message._errorActions) ? message._errorActions : [];
  const isSignature = code === THINKING_SIGNATURE_ERROR_CODE || isThinkingSignatureError(raw);

  if (!isSignature && isTransientFailure(code)) {
    const compactions = ownActions.filter(({ action }) => action === "compact");
    return {
      code,
      raw,
      title: "这项工作暂时停在这里",
      text: TRANSIENT_FAILURE_TEXT,
      isTransient: true,
      details: [...new Set([raw, ...ownDetails])],
      actions: offer([
        { label: "继续尝试", action: "retry" },
        { label: "切换模型", action: "select_model" },
        ...compactions,
      ]),
    };
  }
  const actions = offer(ownActions);
  // If all actions only open the settings, the person also needs a way to continue afterwards.
  const hasWayOn = !actions.every(opensSettings);
  const waysOn = hasWayOn ? actions : [...actions, ...offer(defaultActions(code, isSignature))];
  const plainWords = sayPlainly(code, raw);
  return {
    code,
    raw,
    title: ownTitle ?? (isSignature ? THINKING_SIGNATURE_ERROR_TITLE : undefined),
    text: isSignature ? THINKING_SIGNATURE_ERROR_MESSAGE : (plainWords ?? raw),
    isTransient: false,
    details: plainWords ? [...new Set([raw, ...ownDetails])] : ownDetails,
    // If there is no credit, opening the settings is the first action.
    actions: code === "billing_error" ? waysOn : waysOn.toSorted((a, b) => +opensSettings(a) - +opensSettings(b)),
  };
}

const opensSettings = ({ action }: RecoveryAction) => action === "settings" || action === "open_channel_settings";

const CONTINUE_ELSEWHERE: RecoveryAction = {
  label: "在新对话继续",
  action: "retry_in_new_session",
  tooltip: "新建对话并引用当前工作继续",
};
const TRY_ELSEWHERE: RecoveryAction = {
  label: "在新工作中重试",
  action: "retry_in_new_session",
  tooltip: "如遇到未知错误，可点此按钮在新工作中尝试解决",
};
const TRY_AGAIN: RecoveryAction = { label: "再试一次", action: "retry" };

/** For errors that don't contain their own actions. */
function defaultActions(code: string | undefined, isSignature: boolean): RecoveryAction[] {
  if (isSignature) return [CONTINUE_ELSEWHERE, TRY_AGAIN];
  const compaction: RecoveryAction[] = code === CONTEXT_FULL_CODE ? [{ label: "压缩上下文", action: "compact" }] : [];
  return [...compaction, TRY_AGAIN, TRY_ELSEWHERE];
}

// The advice behind the button "怎么办？".

const ACCOUNT_WORDS = /token|登录|额度|授权|quota|auth|余额|401|403/i;
const CONNECTION_WORDS = /mcp|连接|timeout|超时|network|网络/i;

/** Returns the advice for an error, or none if the error has no text. */
export function adviseOnFailure({ code = "", title = "", text }: Pick<Failure, "code" | "title" | "text">): string[] {
  const said = `${code} ${title}\n${text}`;
  if (!said.trim()) return [];
  if (code === "local_project_root_unavailable") {
    return ["项目的文件夹可能被移走、改名或删除了。点“重新选择文件夹”，选它现在的位置；或者把它放回原处，再试一次。"];
  }
  if (code === "folder_away") {
    return ["多半是公司网络、VPN 或外接磁盘没有连上。文件都还在，连上以后点“再试一次”，不用重新打开Velmora。"];
  }
  return [
    ...(ACCOUNT_WORDS.test(said)
      ? ["提示登录失效或个人额度不足时，打开左下角的账户菜单检查。提示应用权限不足时，重新检查该应用账号的授权。"]
      : []),
    ...(CONNECTION_WORDS.test(said)
      ? [
          "模型连不上时，检查网络后重试，或换一个模型。MCP 连接出错时，打开“工具与设置 → MCP”，选择这项连接，检查凭据与权限并测试连接；用 npx 启动的，首次要下载依赖。",
        ]
      : []),
    "命令或本机依赖不可用时，在设置中检查运行环境。文件读取失败时，确认文件仍存在、可访问，并重新选择资料。",
    "专员使用自己的技能与连接。进入“工具与设置 → 智能体”编辑它的配置；工作说明和技能的修改用于新对话，MCP 配置修改会在后续调用生效。",
  ];
}

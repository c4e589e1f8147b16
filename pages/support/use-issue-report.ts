// The state and actions of the report dialog: the draft, which is stored while it is being written, and the earlier
// reports.
import type {
  IssueReport,
  IssueReportList,
  ReportContext,
  ReportDraft,
  ReportImage,
} from "@velmora/shared/types/issue-report.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { readFileAsBase64 } from "../rendering/parts/attachment-files.ts";
import { explainRefusal, getIpcErrorMessage } from "../rules/errors.ts";

export const MOST_SCREENSHOTS = 2;
export const SCREENSHOT_TYPES: readonly string[] = ["image/png", "image/jpeg", "image/webp"];
export const RESTORED = "已恢复上次未提交的反馈。";

const SCREENSHOT_BYTES = 2 * 1024 * 1024;
const TYPING_PAUSE_MS = 250;

interface ReportView {
  tab: "new" | "mine";
  draft: ReportDraft | null;
  /** Whether the content of the request is sent too. */
  withRequest: boolean;
  list: IssueReportList & { offset: number };
  detail: IssueReport | null;
  busy: boolean;
  notice: string;
  error: string;
}

const OPENING: ReportView = {
  tab: "new",
  draft: null,
  withRequest: false,
  list: { total: 0, rows: [], offset: 0 },
  detail: null,
  busy: true,
  notice: "",
  error: "",
};

export type IssueReportModel = ReturnType<typeof useIssueReport>;

export function useIssueReport(context: ReportContext) {
  const { kestrun: reports } = pageBridge;
  const [view, setView] = useState(OPENING);
  const show = (change: Partial<ReportView>) => setView((old) => ({ ...old, ...change }));
  const storage = useDraftStorage(() => show({ error: "草稿未能保存到本机，请导出诊断包后再关闭。" }));

  useEffect(() => {
    let isCurrent = true;
    setView(OPENING);
    void openDraft(context).then((opened) => isCurrent && setView({ ...OPENING, ...opened, busy: false }));
    return () => {
      isCurrent = false;
    };
  }, [context]);

  /** Locks the dialog while `work` is running, then shows its result. */
  const attempt = async (fallback: string, work: () => Promise<Partial<ReportView>>, afterFailure = "") => {
    show({ busy: true, error: "" });
    const change = await work().catch((error) => ({
      error: explainRefusal(getIpcErrorMessage(error, fallback)) + afterFailure,
    }));
    show({ ...change, busy: false });
    return !("error" in change);
  };

  const loadList = (offset: number) =>
    attempt("反馈记录读取失败，请重试", async () => ({ list: { ...(await reports.issueReports(offset)), offset } }));

  return {
    ...view,
    loadList,
    setWithRequest: (withRequest: boolean) => show({ withRequest }),
    openDetail: (id: string) =>
      attempt("详情读取失败，请重试", async () => ({ detail: await reports.issueReportDetail(id) })),

    showTab(tab: ReportView["tab"]) {
      show({ tab });
      if (tab === "mine") void loadList(0);
    },

    /** While the person is typing, the draft is stored at the next pause. */
    change(draft: ReportDraft, { isTyping = false } = {}) {
      show({ draft });
      if (isTyping) storage.storeSoon(draft);
      else void storage.store(draft);
    },

    beginAnew: () =>
      attempt("新建反馈失败，请重试", async () => {
        storage.dropPending();
        const draft = await reports.prepareIssueReport(context);
        await storage.store(draft);
        return { draft, notice: "", withRequest: false };
      }),

    addScreenshots: (old: ReportDraft, files: File[]) =>
      attempt("截图读取失败", async () => {
        const added = await readScreenshots(files, MOST_SCREENSHOTS - old.attachments.length);
        const draft = { ...old, attachments: [...old.attachments, ...added] };
        await storage.store(draft);
        return { draft };
      }),

    async submit(draft: ReportDraft) {
      const send = async (): Promise<Partial<ReportView>> => {
        await storage.store(draft);
        const detail = await reports.submitIssueReport(view.withRequest ? draft : { ...draft, request_content: null });
        return { detail, draft: null, tab: "mine", notice: `已收到你的反馈，问题编号：${detail.id}` };
      };
      if (await attempt("提交失败", send, "。草稿已保留，可以重试或导出诊断包。")) await loadList(0);
    },

    exportDraft: (draft: ReportDraft) =>
      reports.exportIssueReport(draft).then(
        (isSaved) => isSaved && show({ notice: "诊断包已保存到你选择的位置。" }),
        () => show({ error: "导出失败，请重试" }),
      ),
  };
}

/**
 * Opens the unsent draft if there is one, otherwise a new one about this error. A new draft is only stored after a
 * change.
 */
async function openDraft(context: ReportContext): Promise<Partial<ReportView>> {
  try {
    const stored = await pageBridge.kestrun.issueReportDraft();
    return stored
      ? { draft: stored, notice: RESTORED }
      : { draft: await pageBridge.kestrun.prepareIssueReport(context) };
  } catch (error) {
    return { error: getIpcErrorMessage(error, "诊断信息收集失败") };
  }
}

/** At most one draft is waiting to be stored. When the dialog or the page is closed, it is stored immediately. */
function useDraftStorage(onFailure: () => void) {
  const pending = useRef<{ draft: ReportDraft; timer: ReturnType<typeof setTimeout> }>(undefined);
  const dropPending = () => {
    clearTimeout(pending.current?.timer);
    pending.current = undefined;
  };
  const store = (draft: ReportDraft) => {
    dropPending();
    return pageBridge.kestrun.saveIssueReportDraft(draft).catch(onFailure);
  };
  const storeSoon = (draft: ReportDraft) => {
    dropPending();
    pending.current = { draft, timer: setTimeout(() => store(draft), TYPING_PAUSE_MS) };
  };

  const storePending = useEffectEvent(() => void (pending.current && store(pending.current.draft)));
  useEffect(() => {
    const leave = () => storePending();
    window.addEventListener("beforeunload", leave);
    return () => {
      window.removeEventListener("beforeunload", leave);
      leave();
    };
  }, []);
  return { store, storeSoon, dropPending };
}

/** Reads all files, or throws an error if one can't be used. */
async function readScreenshots(files: File[], room: number): Promise<ReportImage[]> {
  if (files.length > room) throw new Error(`最多附带 ${MOST_SCREENSHOTS} 张截图`);
  if (files.some(({ type, size }) => !SCREENSHOT_TYPES.includes(type) || size > SCREENSHOT_BYTES)) {
    throw new Error("请选择 PNG、JPEG 或 WebP 截图，每张不超过 2 MB");
  }
  const read = async (file: File): Promise<ReportImage> => ({
    name: file.name.slice(0, 180),
    media_type: file.type as ReportImage["media_type"],
    data: await readFileAsBase64(file),
  });
  return Promise.all(files.map(read)).catch((cause) => {
    throw new Error("截图读取失败，请重新选择", { cause });
  });
}

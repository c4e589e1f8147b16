// The state and actions of the report dialog: the draft, which is stored while it is being written, and the earlier
// reports.
import type {
  IssueReport,
  IssueReportList,
  ReportContext,
  ReportDraft,
  ReportImage,
} from "@velmora/shared/types/issue-report.ts";
import { useEffect, useState } from "react";
import { AutoSave } from "../drafts/auto-save.ts";
import { readFileAsBase64 } from "../rendering/parts/attachment-files.ts";
import { explainRefusal, getIpcErrorMessage } from "../rules/errors.ts";
import { type ReportTexts, readReportTexts } from "./report-texts.ts";

export const MOST_SCREENSHOTS = 2;
export const SCREENSHOT_TYPES: readonly string[] = ["image/png", "image/jpeg", "image/webp"];
export const RESTORED = "已恢复上次没有保存的反馈。";

const SCREENSHOT_BYTES = 2 * 1024 * 1024;
const TYPING_PAUSE_MS = 250;
const NOT_STORED = "草稿未能保存到本机，请导出诊断包后再关闭。";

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
  /** Absent until it is known where reports go. */
  texts?: ReportTexts;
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
  const [text] = useState(() =>
    openText(
      () => show({ error: NOT_STORED }),
      () => setView((old) => (old.error === NOT_STORED ? { ...old, error: "" } : old)),
    ),
  );
  const store = (draft: ReportDraft) => {
    text.type(draft);
    return text.save(true);
  };

  useEffect(() => text.subscribe(() => {}), [text]);
  useEffect(() => {
    let isCurrent = true;
    setView(OPENING);
    void openDraft(context, text).then(
      (opened) => isCurrent && setView(({ texts }) => ({ ...OPENING, texts, ...opened, busy: false })),
    );
    readReportTexts().then(
      (texts) => isCurrent && setView((old) => ({ ...old, texts })),
      (error) => console.error("[问题反馈] 无法读取服务地址:", error),
    );
    return () => {
      isCurrent = false;
    };
  }, [context, text]);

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

  /** The draft keeps the request's content, so that the person can still add it later. */
  const withChosen = (draft: ReportDraft) => (view.withRequest ? draft : { ...draft, request_content: null });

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
      if (isTyping) text.type(draft);
      else void store(draft);
    },

    beginAnew: () =>
      attempt("新建反馈失败，请重试", async () => {
        text.forget();
        const draft = await reports.prepareIssueReport(context);
        await store(draft);
        return { draft, notice: "", withRequest: false };
      }),

    addScreenshots: (old: ReportDraft, files: File[]) =>
      attempt("截图读取失败", async () => {
        const added = await readScreenshots(files, MOST_SCREENSHOTS - old.attachments.length);
        const draft = { ...old, attachments: [...old.attachments, ...added] };
        await store(draft);
        return { draft };
      }),

    async submit(draft: ReportDraft) {
      const send = async (): Promise<Partial<ReportView>> => {
        await store(draft);
        const detail = await reports.submitIssueReport(withChosen(draft));
        text.forget();
        return {
          detail,
          draft: null,
          tab: "mine",
          notice: `${view.texts?.submitted ?? "反馈已保存"}，问题编号：${detail.id}`,
        };
      };
      if (await attempt("反馈没能保存", send, "。草稿已保留，可以重试或导出诊断包。")) await loadList(0);
    },

    exportDraft: (draft: ReportDraft) =>
      reports.exportIssueReport(withChosen(draft)).then(
        (isSaved) => isSaved && show({ notice: "诊断包已保存到你选择的位置。" }),
        () => show({ error: "导出失败，请重试" }),
      ),
  };
}

/** The core stores the draft, since its pictures are too large for the page's storage. */
function openText(onFailure: () => void, onStored: () => void): AutoSave<ReportDraft | null> {
  return AutoSave.open<ReportDraft | null>({
    place: "issue-report",
    typed: null,
    name: () => "问题反馈",
    pauseMs: TYPING_PAUSE_MS,
    secrets: "all",
    async write(draft) {
      await pageBridge.kestrun.saveIssueReportDraft(draft);
      return true;
    },
    load: () => pageBridge.kestrun.issueReportDraft(),
    onFailure,
    onStored,
  });
}

/**
 * Opens the unsent draft if there is one, otherwise a new one about this error. A new draft is only stored after a
 * change.
 */
async function openDraft(context: ReportContext, text: AutoSave<ReportDraft | null>): Promise<Partial<ReportView>> {
  try {
    const unsent = text.isTyped ? text.value : await pageBridge.kestrun.issueReportDraft();
    return unsent
      ? { draft: unsent, notice: RESTORED }
      : { draft: await pageBridge.kestrun.prepareIssueReport(context) };
  } catch (error) {
    return { error: getIpcErrorMessage(error, "诊断信息收集失败") };
  }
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

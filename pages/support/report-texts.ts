// Reports go to the personal service. That is usually a program on this computer, and then nobody else gets them.
import { isLoopback } from "@velmora/shared/utils/service-address.ts";

const HERE = {
  purpose: "把遇到的问题记下来。反馈只保存在这台电脑上，需要帮助时请自行发送。",
  submit: "保存反馈",
  submitted: "反馈已保存在这台电脑上",
  place: "反馈只保存在这台电脑上",
};

const ELSEWHERE: ReportTexts = {
  purpose: "把遇到的问题告诉我们，我们一起解决。",
  submit: "提交反馈",
  submitted: "已收到你的反馈",
  place: "处理进度和回复会显示在这里",
  pending: "待处理",
};

/** `pending` says in other words that a report is waiting. */
export type ReportTexts = typeof HERE & { pending?: string };

export async function readReportTexts(): Promise<ReportTexts> {
  const { snapshot } = await personalAPI.request({ action: "snapshot" });
  const service = URL.parse(snapshot?.origin ?? "");
  return !service || isLoopback(service) ? HERE : ELSEWHERE;
}

import { BrandMark } from "../../ui/brand-mark.tsx";
import { SignInPanel } from "./sign-in-panel.tsx";

interface SignInScreenProps {
  /** False if the core couldn't say who is signed in. In that case, signing in isn't possible either. */
  isReady: boolean;
  problem: string;
  onRetry: () => Promise<void>;
}

const PROMISES = [
  { title: "从你的项目开始", text: "连接本地文件夹，让工作有上下文" },
  { title: "把能力交给工具", text: "技能与 MCP，延伸你的工作方式" },
  { title: "让重复的事按时完成", text: "安排定时任务，随时查看执行结果" },
];

export function SignInScreen(props: SignInScreenProps) {
  return (
    <main className="relative flex h-full bg-page">
      <div className="drag-region absolute inset-x-0 top-0 h-10" />
      <section className="hidden w-[46%] max-w-xl flex-col justify-between border-line border-r bg-side px-14 py-12 min-[960px]:flex">
        <p className="flex items-center gap-2.5 font-semibold text-base">
          <BrandMark className="size-6" />
          Velmora
          <small className="font-normal text-ink-soft text-xs">个人版</small>
        </p>
        <div>
          <p className="text-accent text-sm">把时间留给重要的事</p>
          <h1 className="mt-4 font-semibold text-[32px] leading-[1.4]">
            留出时间，
            <br />
            做更重要的事。
          </h1>
          <p className="mt-4 text-ink-soft leading-7">
            你的资料、想法与工作，
            <br />
            在一个安静、有序的空间里展开。
          </p>
          <ul className="mt-10 flex flex-col gap-5 border-line border-t pt-8">
            {PROMISES.map(({ title, text }) => (
              <li key={title} className="flex flex-col gap-0.5">
                <b className="font-medium">{title}</b>
                <small className="text-ink-soft text-xs">{text}</small>
              </li>
            ))}
          </ul>
        </div>
        <p className="text-ink-soft text-xs">为每一个认真工作的人。</p>
      </section>
      <section className="flex flex-1 overflow-y-auto px-6 py-10">
        <SignInPanel {...props} />
      </section>
    </main>
  );
}

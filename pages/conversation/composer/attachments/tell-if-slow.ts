import { toast } from "sonner";

/** The core gives a disk this time before it waits any longer. */
const USUAL_MS = 3500;

/** Attaching something from a share or disk that sleeps may take up to half a minute. The person is told what for. */
export async function tellIfSlow<Result>(path: string | undefined, work: Promise<Result>): Promise<Result> {
  let notice: string | number | undefined;
  const timer = setTimeout(() => {
    notice = toast.loading(`正在等共享文件夹或磁盘响应：${path}`);
  }, USUAL_MS);
  try {
    return await work;
  } finally {
    clearTimeout(timer);
    if (notice !== undefined) toast.dismiss(notice);
  }
}

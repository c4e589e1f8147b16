import { toast } from "sonner";

/** Shows a file that was just exported. Many lie in a hidden folder, where nobody would look for them. */
export async function showInFolder(path: string): Promise<void> {
  const isShown = await pageBridge.showItemInFolder(path).catch(() => false);
  if (!isShown) toast.error(`没能打开文件夹。文件在 ${path}`);
}

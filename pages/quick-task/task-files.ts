// The files of a quick task. A file on disk is sent as its path, and any other file as its content.
import type { QuickTaskFile } from "@velmora/shared/types/quick-task.ts";
import { readFileAsBase64 } from "../rendering/parts/attachment-files.ts";

export interface TaskFile extends QuickTaskFile {
  id: string;
  mediaType: string;
}

export async function toTaskFile(file: File): Promise<TaskFile> {
  const described = { id: crypto.randomUUID(), filename: file.name, mediaType: file.type };
  const sourcePath = pageBridge.getPathForFile(file);
  if (sourcePath) {
    const { directories } = await pageBridge.checkPathsType([sourcePath]);
    if (directories.length > 0) throw new Error(`${file.name} 是文件夹，请在主窗口中附加`);
    return { ...described, sourcePath };
  }
  if (file.size === 0) throw new Error(`文件 ${file.name} 是空的`);
  return { ...described, base64: await readFileAsBase64(file) };
}

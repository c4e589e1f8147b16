// Copies files and folders that are dropped on a workspace into its folder. The structure of the folders is kept.
import type { FileUpload } from "@velmora/shared/types/files.ts";
import type { Store } from "jotai/vanilla";
import { readFileAsBase64 } from "../../../rendering/parts/attachment-files.ts";
import { workspaceFilesVersionAtom } from "../../../state/files.ts";

/** Rejects if one of the files can't be read. Then none of them are saved. */
export async function saveDropToWorkspace(store: Store, workspaceSlug: string, data: DataTransfer): Promise<void> {
  // The browser removes the dropped data as soon as this function awaits anything.
  const entries = Array.from(data.items, (item) => item.webkitGetAsEntry()).filter((entry) => entry !== null);
  const loose = Array.from(data.files);
  const files =
    entries.length > 0 ? (await Promise.all(entries.map((entry) => readEntry(entry)))).flat() : await readFiles(loose);
  if (files.length === 0) return;
  await pageBridge.saveFilesToWorkspaceFiles({ workspaceSlug, files });
  store.set(workspaceFilesVersionAtom, (version) => version + 1);
}

function readFiles(files: File[]): Promise<FileUpload[]> {
  return Promise.all(files.map(async (file) => ({ filename: file.name, data: await readFileAsBase64(file) })));
}

async function readEntry(entry: FileSystemEntry, folder = ""): Promise<FileUpload[]> {
  const filename = folder + entry.name;
  if (entry.isFile) {
    const file = await new Promise<File>((resolve, reject) => (entry as FileSystemFileEntry).file(resolve, reject));
    return [{ filename, data: await readFileAsBase64(file) }];
  }
  const children = await listChildren(entry as FileSystemDirectoryEntry);
  return (await Promise.all(children.map((child) => readEntry(child, `${filename}/`)))).flat();
}

/** The browser returns the children in several batches, until one is empty. */
async function listChildren(folder: FileSystemDirectoryEntry): Promise<FileSystemEntry[]> {
  const reader = folder.createReader();
  const children: FileSystemEntry[] = [];
  for (;;) {
    const batch = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject));
    if (batch.length === 0) return children;
    children.push(...batch);
  }
}

// Saves a person's own file. If anything fails, for instance because the disk is full, the old or the new content is
// complete.
import { randomUUID } from "node:crypto";
import { constants, type Stats } from "node:fs";
import { access, chmod, copyFile, type FileHandle, link, open, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { buffer } from "node:stream/consumers";
import { fsErrorCode, renameWhenFree } from "../../../host/busy-files.ts";
import { realPath } from "./real-path.ts";

type Content = string | Uint8Array | AsyncIterable<Uint8Array>;

/** The errors if a folder takes no new file, though the files in it may be writable. */
const CLOSED_FOLDER = ["EACCES", "EPERM", "EROFS"];

interface Saving {
  /** Whether to wait until the disk has saved a new file. */
  flush?: boolean;
  /** Asked right before the old text goes, since somebody may have changed it while the new one was being saved. */
  mayReplace?(): boolean;
}

/**
 * Puts a new file in the old one's place, with the same mode. A link stays a link. Somebody else's file is rewritten, since
 * it would become the person's own, and so is one with a second name, which would keep the old text, or in a folder that
 * takes no new file. Returns what was written, or undefined if it may not replace the old text.
 */
export async function replaceFile(
  path: string,
  content: Content,
  { flush = true, mayReplace = () => true }: Saving = {},
): Promise<Stats | undefined> {
  const target = realPath(path) ?? path;
  const old = await findFile(target);
  if (old && (mustStay(old) || (await isClosed(dirname(target))))) {
    if (!mayReplace()) return undefined;
    await writeInto(target, old, content);
    return stat(target);
  }
  // Checked here, because renaming would also replace a file that is write-protected.
  if (old) await access(target, constants.W_OK);
  const aside = placeBeside(target);
  try {
    await writeFile(aside, content, { flag: "wx", flush, mode: old?.mode });
    if (old) await chmod(aside, old.mode);
    const written = await stat(aside);
    if (mayReplace()) {
      renameWhenFree(aside, target);
      return written;
    }
    await rm(aside);
    return undefined;
  } catch (error) {
    await rm(aside, { force: true });
    throw error;
  }
}

/** Returns false, and changes nothing, if there is a file already, also one that somebody else makes at this moment. */
export async function createFile(path: string, content: string | Uint8Array): Promise<boolean> {
  const aside = placeBeside(path);
  try {
    await writeFile(aside, content, { flag: "wx", flush: true });
    // Not all file systems have links.
    await link(aside, path).catch(() => copyFile(aside, path, constants.COPYFILE_EXCL));
    return true;
  } catch (error) {
    if (fsErrorCode(error) === "EEXIST") return false;
    throw error;
  } finally {
    await removeCopy(aside);
  }
}

/**
 * Writes into the file that is there, which keeps its owner, its rights, its links and its time of creation, by which a run's
 * new files are known. Creates it if necessary. `flush` says whether to wait until the disk has saved a new file.
 */
export async function rewriteFile(path: string, content: Content, options?: { flush: boolean }): Promise<void> {
  const target = realPath(path) ?? path;
  const old = await findFile(target);
  if (old) await writeInto(target, old, content);
  else await replaceFile(target, content, options);
}

/** Until all is written, a copy of the new text lies beside the file. */
async function writeInto(target: string, old: Stats, content: Content): Promise<void> {
  // No copy of a device or a pipe.
  if (!old.isFile()) return writeFile(target, content);
  const bytes =
    typeof content === "string" || content instanceof Uint8Array ? Buffer.from(content) : await buffer(content);
  const copy = placeBeside(target);
  let isCopyNeeded = false;
  try {
    // With "w", many systems refuse somebody else's file in a temporary folder that all share.
    await using file = await open(target, "r+");
    const hasCopy = await writeCopy(copy, bytes);
    const { size } = await file.stat();
    isCopyNeeded = hasCopy;
    try {
      // What is longer than the old text comes first: if there is no room for it, nothing is lost yet.
      await writeAt(file, size, bytes.subarray(size));
      // File systems save a text early that has replaced all of another. Written over it, a power cut would mix them.
      await file.truncate(0);
    } catch (error) {
      await file.truncate(size);
      isCopyNeeded = hasCopy && !mustStay(old);
      throw error;
    }
    await writeAt(file, 0, bytes);
    // Another process may have written a longer text at the same moment, whose end would stay.
    for (let round = 0; round < 9 && (await file.stat()).size > bytes.length; round++) {
      await file.truncate(0);
      await writeAt(file, 0, bytes);
    }
  } catch (error) {
    if (isCopyNeeded) {
      // If it can't take the file's place, it stays beside it.
      await chmod(copy, old.mode);
      return renameWhenFree(copy, target);
    }
    await removeCopy(copy);
    throw error;
  }
  await removeCopy(copy);
}

/** A virus scanner may hold it. That is no failure: the text is written. */
async function removeCopy(path: string): Promise<void> {
  await rm(path, { force: true, recursive: true, maxRetries: 5, retryDelay: 50 }).catch((error) =>
    console.warn("[replace-file] 副本仍在使用，没有删除:", path, error),
  );
}

/** Only for the person's own eyes, as the file itself may be. Returns false if the folder takes no new file. */
async function writeCopy(path: string, bytes: Uint8Array): Promise<boolean> {
  try {
    await writeFile(path, bytes, { flag: "wx", mode: 0o600 });
    return true;
  } catch (error) {
    if (CLOSED_FOLDER.includes(fsErrorCode(error) ?? "")) return false;
    throw error;
  }
}

async function writeAt(file: FileHandle, position: number, bytes: Uint8Array): Promise<void> {
  for (let done = 0; done < bytes.length; ) {
    done += (await file.write(bytes, done, bytes.length - done, position + done)).bytesWritten;
  }
}

// Doesn't contain the file's own name, which may already have the greatest possible length.
const placeBeside = (path: string) => join(dirname(path), `.${randomUUID()}.tmp`);

/** Whether another file in its place would be another thing. Windows names no owner here. */
const mustStay = ({ nlink, uid }: Stats): boolean =>
  nlink > 1 || (process.getuid !== undefined && process.getuid() !== uid);

const isClosed = (folder: string): Promise<boolean> =>
  access(folder, constants.W_OK).then(
    () => false,
    () => true,
  );

/** Undefined only if there is none. */
async function findFile(path: string): Promise<Stats | undefined> {
  return stat(path).catch((error) => {
    if (fsErrorCode(error) === "ENOENT") return undefined;
    throw error;
  });
}

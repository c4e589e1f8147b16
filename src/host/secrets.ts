// Encrypts private data on the disk. The key is in the system's keyring. If there is none, it is in a file outside the
// data folder that only the user can read. A note in the data folder says where the key is and how to recognise it. If
// the key is missing or wrong later, this is an error: with a new key, all encrypted data would be lost unnoticed.
import { createHash, randomBytes, randomUUID } from "node:crypto";
import { closeSync, fsyncSync, linkSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { Entry } from "@napi-rs/keyring";
import type { Secrets } from "./host.ts";
import { decryptText, encryptText, SECRET_KEY_LENGTH } from "./secret-cipher.ts";

export interface KeyPlace {
  /** The stored text. Null if there is none. Throws if the place can't be read. */
  read(id: string): string | null;
  write(id: string, text: string): void;
}

export type KeyPlaces = Record<"keyring" | "key-file", KeyPlace>;

interface KeyNote {
  place: keyof KeyPlaces;
  id: string;
  fingerprint: string;
}

export function createSecrets(noteFile: string, places: KeyPlaces): Secrets {
  let known: { place: keyof KeyPlaces; key: Buffer } | null = null;

  function open(): { place: keyof KeyPlaces; key: Buffer } {
    if (known) return known;
    const note = readNote(noteFile) ?? makeKey(noteFile, places);
    known = { place: note.place, key: readKey(noteFile, note, places) };
    return known;
  }

  function backend(): ReturnType<Secrets["backend"]> {
    try {
      return open().place;
    } catch (error) {
      // If there is a note, the key counts as available. Using it reports the actual problem.
      const note = readNote(noteFile);
      if (!note) console.error("[host] there is no place for a key:", error);
      return note?.place ?? "none";
    }
  }

  return {
    available: () => backend() !== "none",
    backend,
    encrypt: (text) => encryptText(open().key, text),
    decrypt: (bytes) => decryptText(open().key, bytes),
  };
}

/** If the note is removed, a new key is created. Only the person can decide that. */
const wayOut = (noteFile: string) => `如果无法从备份恢复，请把 ${noteFile} 移走后重新登录；已保存的密钥需要重新填写。`;

function readNote(file: string): KeyNote | null {
  try {
    return JSON.parse(readFileSync(file, "utf8")) as KeyNote;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw new Error(`安全存储的记录无法读取。${wayOut(file)}`, { cause: error });
  }
}

function makeKey(noteFile: string, places: KeyPlaces): KeyNote {
  const id = randomUUID();
  const key = randomBytes(SECRET_KEY_LENGTH);
  const place = store(places.keyring, id, key) ? "keyring" : "key-file";
  if (place === "key-file") places["key-file"].write(id, key.toString("base64"));
  const note: KeyNote = { place, id, fingerprint: fingerprint(key) };
  // If two processes write at the same time, both use the key of the first one.
  return createFile(noteFile, JSON.stringify(note)) ? note : readNote(noteFile)!;
}

/** Reads the key again, since some keyrings accept a text without storing it. */
function store(place: KeyPlace, id: string, key: Buffer): boolean {
  const text = key.toString("base64");
  try {
    place.write(id, text);
    return place.read(id) === text;
  } catch {
    return false;
  }
}

function readKey(noteFile: string, { place, id, fingerprint: expected }: KeyNote, places: KeyPlaces): Buffer {
  const where = place === "keyring" ? "系统密钥库" : "密钥文件";
  let text: string | null;
  try {
    text = places[place].read(id);
  } catch (cause) {
    throw new Error(`${where}暂时无法访问，已保存的登录与密钥无法读取。`, { cause });
  }
  if (text === null) throw new Error(`${where}中找不到安全存储的密钥，已保存的登录与密钥无法读取。${wayOut(noteFile)}`);
  const key = Buffer.from(text, "base64");
  if (fingerprint(key) !== expected) throw new Error(`${where}中安全存储的密钥已损坏或被替换。${wayOut(noteFile)}`);
  return key;
}

function fingerprint(key: Buffer): string {
  return createHash("sha256").update("velmora-secrets").update(key).digest("hex");
}

// --- Where keys are kept ---------------------------------------------------------------------------------------------

const KEYRING_SERVICE = "velmora";

/** On Linux this must be the desktop's keyring, since the one of the kernel is emptied at each restart. */
export const userKeyring: KeyPlace = {
  read: (id) => keyringEntry(id).getPassword(),
  write: (id, text) => keyringEntry(id).setPassword(text),
};

function keyringEntry(id: string): Entry {
  return new Entry(KEYRING_SERVICE, id, { linux: { store: "secret-service" } });
}

export function keyFiles(folder: string): KeyPlace {
  return {
    read(id) {
      try {
        return readFileSync(join(folder, `${id}.key`), "utf8");
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
        throw error;
      }
    },
    write: (id, text) => void createFile(join(folder, `${id}.key`), text),
  };
}

/** The user's folder for programs' settings, which is separate from the program's data. */
export function userKeyFolder(platform = process.platform, env = process.env, home = homedir()): string {
  if (platform === "win32") return join(env.LOCALAPPDATA ?? join(home, "AppData", "Local"), "velmora", "keys");
  if (platform === "darwin") return join(home, "Library", "Application Support", "velmora", "keys");
  return join(env.XDG_CONFIG_HOME || join(home, ".config"), "velmora", "keys");
}

/** Creates a complete file that only the user can read. Returns false if it already exists. */
function createFile(file: string, text: string): boolean {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  const aside = `${file}.${randomUUID()}`;
  const handle = openSync(aside, "wx", 0o600);
  try {
    writeFileSync(handle, text);
    fsyncSync(handle);
    linkSync(aside, file);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  } finally {
    closeSync(handle);
    rmSync(aside, { force: true });
  }
}

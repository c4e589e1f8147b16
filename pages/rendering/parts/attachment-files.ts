// Small rules about files that are attached to messages.

export function isImageMediaType(mediaType: string): boolean {
  return mediaType.startsWith("image/");
}

export function truncateFileName(name: string, limit = 20): string {
  const letters = Array.from(name);
  return letters.length > limit ? `${letters.slice(0, limit - 3).join("")}...` : name;
}

/** Lists the first names and, if there are more, the total number. */
export function formatFileList(names: readonly string[], limit = 3): string {
  const shown = names.slice(0, limit).join("、");
  return names.length > limit ? `${shown} 等 ${names.length} 个文件` : shown;
}

/** Returns null for a name without a folder. The root folder keeps its slash. */
export function getDirectoryName(path: string): string | null {
  const end = Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\"));
  if (end < 0) return null;
  if (end === 0) return path.slice(0, 1);
  return end === 2 && /^[A-Za-z]:/.test(path) ? path.slice(0, 3) : path.slice(0, end);
}

export const MAX_ATTACHMENT_BYTES = 100 * 1024 * 1024;

export function readFileAsBase64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    if (file.size > MAX_ATTACHMENT_BYTES) throw new Error(`文件 ${file.name} 超过 100MB 大小限制`);
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).split(",")[1] ?? "");
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

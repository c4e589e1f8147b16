/**
 * Returns the files that a person has copied. Office programs add a picture to a copied text or table, which isn't meant.
 * File managers may add the names of the files, but no formatted text.
 */
export function getPastedFiles(clipboard: DataTransfer): File[] {
  const files = [...clipboard.files];
  const isPicture = ({ type }: File) => type.startsWith("image/");
  return files.some(isPicture) && hasFormattedText(clipboard) ? files.filter((file) => !isPicture(file)) : files;
}

/** The HTML of a picture may have a text beside it, such as the address, but shows none. */
function hasFormattedText(clipboard: DataTransfer): boolean {
  if (!clipboard.getData("text/plain").trim()) return false;
  const html = clipboard.getData("text/html");
  if (!html) return clipboard.types.includes("text/rtf");
  return new DOMParser().parseFromString(html, "text/html").body.textContent.trim() !== "";
}

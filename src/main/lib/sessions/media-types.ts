// The file types that can be attached to a message, by extension. The order is that of the file dialog's filter.

const MEDIA_TYPES: readonly (readonly [mediaType: string, extensions: string])[] = [
  ["image/png", "png"],
  ["image/jpeg", "jpg jpeg"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
  ["application/pdf", "pdf"],
  ["text/plain", "txt"],
  ["text/markdown", "md"],
  ["application/json", "json"],
  ["text/csv", "csv"],
  ["application/xml", "xml"],
  ["text/html", "html"],
  ["text/javascript", "js"],
  ["text/typescript", "ts"],
  ["text/x-python", "py"],
  ["application/zip", "zip"],
  ["application/msword", "doc dot"],
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.document", "docx"],
  ["application/vnd.ms-word.document.macroEnabled.12", "docm"],
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.template", "dotx"],
  ["application/vnd.ms-word.template.macroEnabled.12", "dotm"],
  ["application/vnd.ms-works", "wps wpt"],
  ["application/rtf", "rtf"],
  ["application/vnd.ms-excel", "xls xlt"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", "xlsx"],
  ["application/vnd.ms-excel.sheet.macroEnabled.12", "xlsm"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.template", "xltx"],
  ["application/vnd.ms-excel.template.macroEnabled.12", "xltm"],
  ["application/vnd.ms-excel", "et ett"],
  ["application/vnd.ms-powerpoint", "ppt pot pps"],
  ["application/vnd.openxmlformats-officedocument.presentationml.presentation", "pptx"],
  ["application/vnd.ms-powerpoint.presentation.macroEnabled.12", "pptm"],
  ["application/vnd.openxmlformats-officedocument.presentationml.template", "potx"],
  ["application/vnd.ms-powerpoint.template.macroEnabled.12", "potm"],
  ["application/vnd.openxmlformats-officedocument.presentationml.slideshow", "ppsx"],
  ["application/vnd.ms-powerpoint.slideshow.macroEnabled.12", "ppsm"],
  ["application/vnd.ms-powerpoint", "dps dpt"],
  ["application/vnd.oasis.opendocument.text", "odt"],
  ["application/vnd.oasis.opendocument.presentation", "odp"],
  ["application/vnd.oasis.opendocument.spreadsheet", "ods"],
];

const BY_EXTENSION = new Map(
  MEDIA_TYPES.flatMap(([mediaType, extensions]) =>
    extensions.split(" ").map((extension) => [extension, mediaType] as const),
  ),
);

/** Known types that the file dialog offers only under "all files". */
const NOT_SUGGESTED: readonly string[] = ["js", "ts", "py", "zip"];

export const SUGGESTED_EXTENSIONS = [...BY_EXTENSION.keys()].filter((extension) => !NOT_SUGGESTED.includes(extension));

/** The extension may begin with a dot. */
export function getMimeType(extension: string): string {
  return BY_EXTENSION.get(extension.toLowerCase().replace(/^\./, "")) ?? "application/octet-stream";
}

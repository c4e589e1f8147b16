/**
 * Whether an office program has created this file to mark a document as open. Word, LibreOffice and WPS name it after the
 * document: "~$plan.docx", ".~lock.plan.docx#", ".~plan.docx".
 */
export const isLockFile = (name: string): boolean => /^(?:~\$|\.~)/.test(name);

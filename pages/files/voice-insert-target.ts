// The text field for dictated text: the one that last had the focus, even if the focus is on a button now.

let target: string | null = null;

export function setVoiceInsertTarget(id: string): void {
  target = id;
}

export function getVoiceInsertTarget(): string | null {
  return target;
}

// Which text input takes the next dictated text: the one that had the focus last, also while the focus is on a button
// meanwhile.

let target: string | null = null;

export function setVoiceInsertTarget(id: string): void {
  target = id;
}

export function getVoiceInsertTarget(): string | null {
  return target;
}

export interface TextPiece {
  text: string;
  isMatch: boolean;
}

/** A text in which the searched words are highlighted. */
export function MarkedText({ pieces }: { pieces: readonly TextPiece[] }) {
  return pieces.map(({ text, isMatch }, index) =>
    isMatch ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a piece is identified by its index
      <mark key={index} className="rounded-xs bg-waiting/25 text-inherit">
        {text}
      </mark>
    ) : (
      text
    ),
  );
}

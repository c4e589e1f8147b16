export interface TextPiece {
  text: string;
  isMatch: boolean;
}

/** A text in which what was searched for stands out. */
export function MarkedText({ pieces }: { pieces: readonly TextPiece[] }) {
  return pieces.map(({ text, isMatch }, index) =>
    isMatch ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a piece is known by its place
      <mark key={index} className="rounded-xs bg-waiting/25 text-inherit">
        {text}
      </mark>
    ) : (
      text
    ),
  );
}

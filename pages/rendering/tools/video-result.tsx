import { MessageMarkdown } from "../markdown/message-markdown.tsx";
import { ErrorBlock, PlainOutput, type ToolResultProps } from "./result-blocks.tsx";

/**
 * The first line of a saved video is a link. The other lines contain its path, which Markdown could change, so they are
 * shown as text.
 */
export function VideoResultView({ result, isError }: ToolResultProps) {
  if (isError) return <ErrorBlock text={result} />;
  const [first = "", ...others] = result.split("\n");
  return (
    <>
      <MessageMarkdown text={first} className="text-sm" />
      {others.length > 0 && <PlainOutput text={others.join("\n")} />}
    </>
  );
}

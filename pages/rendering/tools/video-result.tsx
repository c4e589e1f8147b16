import { MessageMarkdown } from "../markdown/message-markdown.tsx";
import { ErrorBlock, PlainOutput, type ToolResultProps } from "./result-blocks.tsx";

/** The first line of a saved video is its link. The others hold its path as it is, which Markdown would spoil. */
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

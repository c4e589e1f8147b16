// Renders Markdown for a preview of one or two lines. It keeps bold and italic text, but no large or clickable
// elements.
import Markdown, { type Components } from "react-markdown";
import remarkGfm from "remark-gfm";

const heading: Components["h1"] = ({ children }) => <strong className="block">{children}</strong>;

const ELEMENTS: Components = {
  h1: heading,
  h2: heading,
  h3: heading,
  a: ({ children }) => children,
  img: () => null,
  pre: ({ children }) => <span className="block truncate font-mono text-[11px]">{children}</span>,
  code: ({ children }) => <code className="rounded bg-ink/6 px-1 font-mono text-[11px]">{children}</code>,
};

export default function CompactMarkdown({ text }: { text: string }) {
  return (
    <Markdown remarkPlugins={[remarkGfm]} components={ELEMENTS}>
      {text}
    </Markdown>
  );
}

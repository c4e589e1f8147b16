// Plays a reply as it streams in, at a chosen speed, below as many finished turns as wanted. The measurement of streaming uses it
// too: `window.playReply` answers when the reply is complete.
import { type ReactNode, startTransition, useCallback, useEffect, useRef, useState } from "react";
import { Button } from "../../ui/button.tsx";
import { MessageListContent, MessageListScroller, ScrollToBottomButton } from "../list/message-list-scroller.tsx";
import { MessageNavigationRail } from "../list/message-navigation-rail.tsx";
import { ScrollPositionKeeper } from "../list/scroll-position-keeper.ts";
import { MessageMarkdown } from "../markdown/message-markdown.tsx";
import { useSmoothStreamingText } from "../markdown/smooth-streaming.ts";
import { MessageItem } from "../parts/message-frame.tsx";
import { UserMessageContent } from "../parts/user-message-content.tsx";
import { readTranscript } from "./sample-transcript.tsx";
import replies from "./transcripts/replies.jsonl?raw";

const REPLIES = readTranscript(replies).flatMap((message) => {
  const [block] = message.type === "assistant" ? message.message.content : [];
  return block?.type === "text" ? [block.text] : [];
});
const REPLY = [3, 1, 2, 4, 5].map((index) => `${REPLIES[index]}\n\n`).join("");
/** Characters that arrive at once. */
const PIECE = 6;

declare global {
  /** Milliseconds between two pieces. */
  var playReply: (pace: number, pieces?: number) => Promise<void>;
}

export function PlayedReply({ turns = 0 }: { turns?: number }) {
  const [shownTurns, setShownTurns] = useState(0);
  useEffect(() => startTransition(() => setShownTurns(turns)), [turns]);
  const [text, setText] = useState("");
  const [isStreaming, setIsStreaming] = useState(false);
  const timer = useRef(0);
  const play = useCallback(async (pace: number, pieces = REPLY.length / PIECE) => {
    clearInterval(timer.current);
    setIsStreaming(true);
    const whole = REPLY.repeat(Math.ceil((pieces * PIECE) / REPLY.length)).slice(0, pieces * PIECE);
    await new Promise<void>((done) => {
      let length = 0;
      timer.current = window.setInterval(() => {
        length += PIECE;
        setText(whole.slice(0, length));
        if (length < whole.length) return;
        clearInterval(timer.current);
        done();
      }, pace);
    });
    setIsStreaming(false);
  }, []);
  useEffect(() => {
    globalThis.playReply = play;
    return () => clearInterval(timer.current);
  }, [play]);

  return (
    <section className={`flex flex-col border-line border-t ${turns ? "h-full" : "h-[80vh]"}`}>
      <div className="flex gap-2 p-2">
        {[5, 20, 60].map((pace) => (
          <Button key={pace} size="sm" variant="outline" onClick={() => void play(pace)}>
            播放（每段 {pace} 毫秒）
          </Button>
        ))}
      </div>
      <MessageListScroller>
        <ScrollPositionKeeper id="gallery" ready={shownTurns === turns} />
        <MessageListContent className="max-w-3xl gap-6 px-8 py-6">
          <Turns count={shownTurns} />
          <Turn id="played" question="播放一段回答。">
            <GrowingReply text={text} isStreaming={isStreaming} />
          </Turn>
        </MessageListContent>
        <MessageNavigationRail items={railItems(shownTurns)} />
        <ScrollToBottomButton />
      </MessageListScroller>
    </section>
  );
}

const questionOf = (index: number) => `第 ${index + 1} 个问题：把这一段写清楚。`;

const railItems = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    id: `turn-${index}`,
    role: "user" as const,
    preview: questionOf(index),
  }));

function Turns({ count }: { count: number }) {
  return Array.from({ length: count }, (_, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: turns only follow one another
    <Turn key={index} id={`turn-${index}`} question={questionOf(index)}>
      <MessageMarkdown text={REPLIES[index % REPLIES.length]!} />
    </Turn>
  ));
}

function Turn({ id, question, children }: { id: string; question: string; children: ReactNode }) {
  return (
    <>
      <MessageItem from="user" data-message-id={id}>
        <div className="self-end rounded-xl bg-hover/80 px-4 py-2.5">
          <UserMessageContent text={question} />
        </div>
      </MessageItem>
      <MessageItem from="assistant">{children}</MessageItem>
    </>
  );
}

function GrowingReply({ text, isStreaming }: { text: string; isStreaming: boolean }) {
  const { displayedContent } = useSmoothStreamingText({ content: text, isStreaming });
  return <MessageMarkdown text={displayedContent} />;
}

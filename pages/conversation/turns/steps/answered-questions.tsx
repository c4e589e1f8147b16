// The agent's questions and what the person has answered, so that both can be read later.
export function AnsweredQuestions({ answers }: { answers: Record<string, string> }) {
  return (
    <dl className="my-1 flex flex-col gap-2 border-accent/50 border-l-2 pl-3 text-sm">
      {Object.entries(answers).map(([question, answer]) => (
        <div key={question}>
          <dt title={question} className="line-clamp-3 whitespace-pre-wrap text-ink-soft">
            {question}
          </dt>
          <dd className="wrap-anywhere whitespace-pre-wrap font-medium">{answer}</dd>
        </div>
      ))}
    </dl>
  );
}

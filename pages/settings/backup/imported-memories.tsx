// The memories in a backup. The agent would be told of them in every session, so the person has to see them first.
export function ImportedMemories({ memories = [] }: { memories?: readonly string[] }) {
  if (memories.length === 0) return null;
  return (
    <section aria-label="文件里的个人记忆">
      <h3 className="font-medium text-sm">文件里的个人记忆会告诉每项工作</h3>
      <ul className="mt-2 max-h-48 divide-y divide-line overflow-y-auto rounded-lg border border-line text-xs">
        {memories.map((memory) => (
          <li key={memory} className="wrap-anywhere select-text whitespace-pre-wrap px-3 py-2">
            {memory}
          </li>
        ))}
      </ul>
    </section>
  );
}

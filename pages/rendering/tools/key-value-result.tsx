import { parseJsonObjectRows } from "./key-value-rows.ts";
import { ErrorBlock, PlainOutput, RESULT_TEXT, type ToolResultProps } from "./result-blocks.tsx";

/** For all tools without their own view. Shows a JSON object as a table, and everything else as text. */
export function KeyValueResultView({ result, isError }: ToolResultProps) {
  if (isError) return <ErrorBlock text={result} />;
  const rows = parseJsonObjectRows(result);
  if (!rows?.length) return <PlainOutput text={result} className="max-h-100 overflow-y-auto" />;
  return (
    <table className={RESULT_TEXT}>
      <tbody>
        {rows.map(({ key, value }) => (
          <tr key={key}>
            <th scope="row" className="whitespace-nowrap pr-4 text-left align-top font-normal text-ink-soft">
              {key}
            </th>
            <td className="align-top">{value}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

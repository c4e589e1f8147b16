// Small scripts for tests: each gets the result type `R` and the actors a, b, c and d (actor#1 to actor#4).
import { analyzeWorkflowScript, type WorkflowGraphs } from "./analyze.ts";

/** It takes no line of its own, so that a script's lines keep their numbers. */
export function withRoles(script: string): string {
  const roles = 'const a = agent("a"), b = agent("b"), c = agent("c"), d = agent("d");';
  return `interface R { text: string; ok: boolean } ${roles} ${script}`;
}

export function graphsOf(script: string): WorkflowGraphs {
  // Most of these scripts drop their steps, since the graphs don't need what the steps return.
  const { diagnostics, ...analysis } = analyzeWorkflowScript(withRoles(script));
  if (!analysis.core) throw new Error(diagnostics.map(({ message }) => message).join("\n"));
  return analysis as WorkflowGraphs;
}

/** Like "1>2:data 2>1:carry", with the asks by their numbers. */
export function showEdges(edges: { from: string; to: string; kind?: string; via?: string }[] = []): string {
  return edges
    .map(({ from, to, kind, via }) => [`${from}>${to}`, kind, via].filter(Boolean).join(":"))
    .join(" ")
    .replaceAll("ask#", "");
}

// The process that compiles one script and then ends.
import { runInNewContext } from "node:vm";
import { compileWorkflowSource } from "@velmora/dynamic-workflow/compiler/compile.ts";
import type { CompileReply } from "@velmora/dynamic-workflow/compiler/compiled-workflow.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { connectToParent } from "../../../host/utility/parent.ts";
import type { CompileRequest } from "./workflow-compiler.ts";

const parent = connectToParent((value) => {
  const request = value as CompileRequest;
  if (request === "end") process.exit(0);
  parent?.post(answer(request));
});

function answer({ script, isKnown, timeoutMs }: Exclude<CompileRequest, "end">): CompileReply {
  try {
    // Usually the core ends this process before the limit. The limit is for the case that the core was killed, which a
    // busy process wouldn't notice.
    const compile = () => compileWorkflowSource(script, isKnown);
    return { ok: true, compiled: runInNewContext("compile()", { compile }, { timeout: timeoutMs * 2 }) };
  } catch (error) {
    return { ok: false, message: errorMessage(error) };
  }
}

// Turns a script's text into a TypeScript program that lives in memory. A script is the body of an async function, so
// it is wrapped in one.
import ts from "typescript-api";
import { FACADE_DTS, FACADE_FILE_NAME } from "../facade/declarations.ts";
import type { ScriptLoc } from "./compiled-workflow.ts";
import { ROOT_LIBRARY, TS_LIBS } from "./library-files.ts";

export const SCRIPT_FILE_NAME = "workflow-script.ts";
export const WORKFLOW_FUNCTION_NAME = "__workflowScript__";
const SCRIPT_PRELUDE = `async function ${WORKFLOW_FUNCTION_NAME}() {\n`;
/** It starts a line of its own, since the script may end in a line comment. */
const SCRIPT_EPILOGUE = "\n}\nexport {};\n";
const PRELUDE_LINES = 1;

const COMPILER_OPTIONS: ts.CompilerOptions = {
  allowJs: false,
  lib: [ROOT_LIBRARY],
  module: ts.ModuleKind.ESNext,
  moduleResolution: ts.ModuleResolutionKind.Bundler,
  noEmit: true,
  skipLibCheck: true,
  strict: true,
  target: ts.ScriptTarget.ES2022,
  types: [],
};

export interface WorkflowProgram {
  program: ts.Program;
  checker: ts.TypeChecker;
  /** The wrapped script. */
  scriptFile: ts.SourceFile;
  toScriptLoc(position: number): ScriptLoc;
  /** Where a node of the script starts. */
  locOf(node: ts.Node): ScriptLoc;
}

export function createWorkflowProgram(scriptText: string): WorkflowProgram {
  const host = createVirtualHost(SCRIPT_PRELUDE + scriptText + SCRIPT_EPILOGUE);
  const program = ts.createProgram([SCRIPT_FILE_NAME, FACADE_FILE_NAME], COMPILER_OPTIONS, host);
  const scriptFile = program.getSourceFile(SCRIPT_FILE_NAME);
  if (!scriptFile) throw new Error("workflow script source file missing from program");
  const toScriptLoc = (position: number): ScriptLoc => {
    // An unclosed bracket is noticed in the epilogue, whose lines the author doesn't have.
    const inScript = Math.min(position, SCRIPT_PRELUDE.length + scriptText.length);
    const { line, character } = scriptFile.getLineAndCharacterOfPosition(inScript);
    return { line: Math.max(1, line - PRELUDE_LINES + 1), column: character + 1 };
  };
  const locOf = (node: ts.Node) => toScriptLoc(node.getStart(scriptFile));
  return { program, checker: program.getTypeChecker(), scriptFile, toScriptLoc, locOf };
}

export function findWorkflowBody(scriptFile: ts.SourceFile): ts.Block {
  const body = workflowBody(scriptFile);
  if (!body) throw new Error(`workflow wrapper function ${WORKFLOW_FUNCTION_NAME} not found`);
  return body;
}

export function workflowBody(file: ts.SourceFile): ts.Block | undefined {
  return file.statements
    .filter(ts.isFunctionDeclaration)
    .find(({ name, body }) => name?.text === WORKFLOW_FUNCTION_NAME && body)?.body;
}

/** Parsing the library is most of what a small program costs, and programs may share a parsed file. */
const parsedLibraries = new Map<string, ts.SourceFile>();

function createVirtualHost(wrappedScript: string): ts.CompilerHost {
  const texts = new Map([...TS_LIBS, [SCRIPT_FILE_NAME, wrappedScript], [FACADE_FILE_NAME, FACADE_DTS]]);
  const parsedOwn = new Map<string, ts.SourceFile>();
  return {
    getSourceFile(name, languageVersion) {
      const text = texts.get(name);
      if (text === undefined) return undefined;
      const parsed = TS_LIBS.has(name) ? parsedLibraries : parsedOwn;
      if (!parsed.has(name)) parsed.set(name, ts.createSourceFile(name, text, languageVersion, true));
      return parsed.get(name);
    },
    getDefaultLibFileName: ts.getDefaultLibFileName,
    writeFile() {
      throw new Error("workflow compile is noEmit; nothing may write output");
    },
    getCurrentDirectory: () => "/",
    getCanonicalFileName: (name) => name,
    useCaseSensitiveFileNames: () => true,
    getNewLine: () => "\n",
    fileExists: (name) => texts.has(name),
    readFile: (name) => texts.get(name),
  };
}

// All that models are told about workflows and their script language.

/** It must compile. */
export const EXAMPLE_SCRIPT = [
  "interface Check { total: number; note: string }",
  "interface Summary { total: number; artifactPath: string }",
  'const first = agent("甲表核对员"); const second = agent("乙表核对员"); const clerk = agent("汇总员");',
  'phase("分别核对");',
  'const checks = await Promise.all([first.ask<Check>("读取并核对 " + args.firstFile), second.ask<Check>("读取并核对 " + args.secondFile)]);',
  'phase("汇总");',
  'return await clerk.ask<Summary>("汇总 " + JSON.stringify(checks) + "，把报告写入目录 " + args.workflowOutputDir + "，artifactPath 填报告的真实路径");',
].join(" ");

export const SCRIPT_RULES = [
  "工作流脚本，使用受限的 TypeScript，直接写顶层语句，可以使用顶层 await。规则：",
  "1. 在顶层用 interface 声明每一步的结果类型，不加 declare 或 export。类型只能是 JSON 数据：字符串、数字、布尔、null、数组、对象及其联合；不能有 any、Date、Map 或函数。字段上方单独一行的 /** 注释 */ 会作为该字段的说明交给执行者。",
  "2. agent(name, { system?, model? }) 创建一个角色。name 是给用户看的中文角色名，在一次运行中不能重复；在循环里创建角色时，名称要带上各自的条目。system 是角色要求。model 只在需要指定模型时填写，必须是当前账号可用模型 ID 的字符串字面量；不填则沿用本对话的模型。",
  "3. 每一步都写成 role.ask<T>(instructions)，必须带类型参数 T；没有全局的 ask。角色看不到本对话和其他角色的工作，instructions 要写全所需的材料路径、要求和前面步骤的结果（用 JSON.stringify 放入）。同一角色的多次 ask 依次执行并共享上下文。每次 ask，以及调用它的函数，都要用 await 等待：脚本结束时还没有交付的步骤会被取消。",
  '4. phase("阶段名") 是同步的标记语句，只接受一个字符串字面量，不接受回调，也不需要 await；它标记其后的步骤，每个阶段至少要有一个 ask。',
  "5. 并行用 Promise.all，并行的步骤要交给不同的角色；同时最多执行 3 步。可以使用 if、循环、try/catch 和自己定义的函数，返工循环要有次数上限。步骤失败时 ask 会抛出错误，没有接住就中止整个工作流：处理一批条目时，每一条都用自己的 try/catch 接住，让其余的继续，并在返回结果里列出失败的。",
  "6. 用顶层 return 返回最终结果，必须是 JSON 数据。",
  "7. 所有输入都来自 args，键名与 parameters 的 key 一致；值的类型是 unknown，使用前用 String(...) 或 Number(...) 转换，未填写的选填参数是 undefined。",
  "8. 脚本本身不能读写文件或执行命令，这些都写进 ask 的指令，由角色用自己的工具完成。不能使用 import、require、process、fetch、console、setTimeout、Date.now()、new Date()、Math.random()，也不能使用 files、git、world、artifact、hole。",
  "9. args.workflowOutputDir 是系统为每次运行新建的独立成果目录，不要把它声明为参数。生成的文件都放在这个目录里，以免覆盖以前的成果。几个步骤都写文件时，给它们指定不同的文件名。",
  "10. 最终成果文件的真实路径放在返回结果中名为 artifactPath 的字段里（可以在嵌套的对象或数组中），用户才能从卡片上打开。",
].join("\n");

export const PREPARE_SNIPPET =
  "脚本编译出错时，按返回的行号和说明修正后重新调用。草案生成后请用户在卡片上确认，不要再用其他方式委派同一项工作。";

/** Repeats the snippet and the example, since the system prompt of a run doesn't contain the tools' summaries. */
export const PREPARE_DESCRIPTION = [
  "根据任务生成一张可确认、可复用的多专员工作流草案卡。本工具只生成并检查定义，展示可填写的参数和实际分工；不会启动任何专员，也不会改动任何资料。用户在卡片上确认后，工作流才会运行。",
  "用户要求创建或调整工作流时使用。遇到以下任务，也应在动手之前主动使用，不必等用户提出：能拆成两条以上各有产出的独立工作线并最终汇总；对一批文件或条目做同样的处理；需要独立复核、不达标就返工；用户说这是例行或反复要做的工作。",
  "以下情况不要使用：单个问题；撰写或修改单个文件；几步就能完成的任务；需求还不清楚；用户要求直接去做。",
  "调整已有草案时传入 draftId，并给出完整的新定义，会更新同一张草案卡。",
  PREPARE_SNIPPET,
  `脚本示例（参数 firstFile、secondFile）：${EXAMPLE_SCRIPT}`,
  "工作流的 ask 不是向用户提问：需要用户补充信息时，在该角色的 ask 指令里要求它调用 AskUserQuestion，并等到真实的回答再继续。",
  "输入路径和每次会变的内容都做成 args 参数。",
].join("\n");

export const LIST_DESCRIPTION =
  "查找当前个人账号下已保存的工作流，以及本对话中尚未运行的草案。用户想复用已有流程，或提到以前做过、反复要做的工作时，先用它查找，不要无故重写脚本。";

export const PREPARE_SAVED_DESCRIPTION =
  "把一份已保存的工作流放进本对话的新草案卡，由用户填写本次的参数并确认运行。每次复用都有自己的运行记录，不会覆盖以前的运行。";

export const SAVE_DESCRIPTION =
  "仅在用户明确要求保存或更新工作流时使用。保存草案的流程和参数说明，供以后换一批资料复用；不会启动任何运行。";

export const GET_RUNS_DESCRIPTION =
  "读取本对话各工作流的真实状态、待处理的请求和成果，不会重新派发任何步骤。步骤提出的问题和授权请求必须由用户在卡片上回应，不要代替用户回答。";

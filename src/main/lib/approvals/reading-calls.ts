// What doesn't fit in the table of reading programs: whether a call of one of them reads, by its arguments.
import { sqlOnlyReads } from "./reading-scripts.ts";

export type Arguments = readonly string[];

export const has = (args: Arguments, pattern: RegExp) => args.some((arg) => pattern.test(arg));
export const isOperand = (arg: string) => !/^-./.test(arg);

/** The values of these options, and those of the rest that aren't options. */
export function take(args: Arguments, valued: RegExp): { values: string[]; rest: string[] } {
  const values: string[] = [];
  const rest: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const arg = args[at]!;
    const joined = /^(--[\w-]+)=(.*)$/s.exec(arg);
    if (joined && valued.test(joined[1]!)) values.push(joined[2]!);
    else if (valued.test(arg)) values.push(args[++at] ?? "");
    else if (isOperand(arg)) rest.push(arg);
  }
  return { values, rest };
}

/** The scripts after options such as "-e", or else the first argument. The values of other options are skipped. */
export function scriptsOf(args: Arguments, option: RegExp, skipped = /(?!)/): string[] {
  const others = args.filter((arg, index) => !skipped.test(arg) && !skipped.test(args[index - 1] ?? ""));
  const { values, rest } = take(others, option);
  return values.length > 0 ? values : rest.slice(0, 1);
}

/** With `skipped`, statements also stand behind the name of a database; these options have a value of another kind. */
export const runsSql = (option: RegExp, skipped?: RegExp) => (args: Arguments) => {
  const others = skipped ? take(args, skipped) : undefined;
  const { values, rest } = take(args, option);
  const behind = skipped ? rest.filter((word) => !others?.values.includes(word)).slice(1) : [];
  const statements = [...values, ...behind];
  return statements.length > 0 && statements.every(sqlOnlyReads);
};

const AWS_LOOKS =
  /^(?:list|ls|get|describe|batch-get|search|lookup|head|tail|filter|view|validate|simulate|estimate|help)(?:-|$)/;

/** The verb is the second word, after the service. */
export function awsReads(args: Arguments): boolean {
  const [, verb = ""] = take(args, /^--(?:profile|region|output|query|endpoint-url)$/).rest;
  return AWS_LOOKS.test(verb) && !/^get-(?:object(?:-torrent)?|export|sdk|job-output|media)$/.test(verb);
}

/** The verbs of other programs that manage a cloud. */
const CLOUD_LOOKS =
  /^(?:list|ls|get|describe|show|info|read|status|tail|version)(?:-|$)|^(?:Describe|List|Get|Query)[A-Z]/;
const CLOUD_CHANGES =
  /^(?:create|delete|update|set|unset|add|remove|deploy|start|stop|restart|reset|run|import|enable|disable|attach|detach|cp|mv|rm|sync|ssh|scp|invoke|put|apply|scale|resize)/;

/** The verb comes after the names of services. */
export function cloudReads(args: Arguments): boolean {
  const words = args.filter(isOperand).slice(0, 6);
  const verb = words.findIndex((word) => CLOUD_LOOKS.test(word));
  return verb >= 0 && !words.includes("get-credentials") && !has(words.slice(0, verb), CLOUD_CHANGES);
}

const GIT_LISTS =
  /^(?:-[ailrv]+|--(?:all|remotes|verbose|show-current|ignore-case|list|sort|format|(?:no-)?(?:column|color|abbrev|contains|merged)|points-at)(?:=.*)?)$/;
const GIT_LISTS_BY_PATTERN = /^(?:-[a-z]*l|-n\d*|--(?:list|(?:no-)?contains|(?:no-)?merged|points-at)(?:=.*)?)$/;

/** "git branch" and "git tag" create something when they get a name, unless an option makes it a pattern. */
function gitLists(args: Arguments): boolean {
  const isByPattern = has(args, GIT_LISTS_BY_PATTERN);
  return args.every(
    (arg, index) =>
      GIT_LISTS.test(arg) ||
      GIT_LISTS_BY_PATTERN.test(arg) ||
      isByPattern ||
      /^--(?:sort|format)$/.test(args[index - 1] ?? ""),
  );
}

export const GIT_VALUED = /^(?:-[cC]|--git-dir|--work-tree|--namespace)$/;

export function gitReads(args: Arguments): boolean {
  const start = args.indexOf(take(args, GIT_VALUED).rest[0] ?? "");
  const [command = "", ...rest] = args.slice(start);
  const operands = rest.filter(isOperand);
  if (command === "branch" || command === "tag") return gitLists(rest) && !has(rest, /^-[a-z]*[dDmMcCfu]/);
  if (command === "config") {
    if (has(rest, /^(?:--(?:un|re|add|edit)|-e$)|^(?:un)?set$|^edit$|^re(?:name|move)-section$/)) return false;
    return has(rest, /^(?:--get|--list|-l$|list$|get$)/) || operands.length === 1;
  }
  if (command === "reflog") return !/^(?:expire|delete|drop|write)$/.test(operands[0] ?? "");
  if (command === "symbolic-ref") return operands.length === 1 && !has(rest, /^(?:-d|--delete)$/);
  if (command === "archive") return !has(rest, /^(?:-o|--(?:output|remote))/);
  if (command === "hash-object") return !rest.includes("-w");
  if (command === "apply") return has(rest, /^--(?:check|stat|numstat|summary)$/) && !rest.includes("--apply");
  // Here, "-n" means a rehearsal; elsewhere it doesn't.
  return /^(?:add|clean|push|rm|mv|prune)$/.test(command) && has(rest, /^-[a-zA-Z]*n[a-zA-Z]*$/);
}

export function curlReads(args: Arguments): boolean {
  const isFile = (value = "") => value !== "-" && value !== "/dev/null";
  const isReadingMethod = (value = "") => /^=?(?:GET|HEAD|OPTIONS)$/i.test(value);
  return args.every((arg, index) => {
    const next = args[index + 1];
    if (/^--(?:output|dump-header|cookie-jar|trace|trace-ascii|stderr)$/.test(arg)) return !isFile(next);
    if (arg.startsWith("--request")) return isReadingMethod(arg.slice(9) || next);
    // With "--get", data becomes part of the address.
    if (/^--(?:data|json|form|upload-file)/.test(arg))
      return arg.startsWith("--data") && has(args, /^(?:-\w*G|--get)$/);
    if (/^--(?:remote-name|config|quote|output-dir|create-dirs|etag-save|hsts|alt-svc|libcurl)/.test(arg)) return false;
    if (!/^-[^-]/.test(arg)) return true;
    for (let at = 1; at < arg.length; at++) {
      const letter = arg[at]!;
      const value = arg.slice(at + 1) || next;
      if ("OJTFKQ".includes(letter)) return false;
      if (letter === "d") return has(args, /^(?:-\w*G|--get)$/);
      if (letter === "X") return isReadingMethod(value);
      if ("oDc".includes(letter)) return !isFile(value);
      // These have a value, which may be in the same word.
      if ("AbCeEHmPrtuUwxyYz".includes(letter)) return true;
    }
    return true;
  });
}

/** `gh api` reads unless it is given a method or fields. A query of GraphQL is a field, too. */
export function githubReads(args: Arguments): boolean {
  if (args[0] !== "api") return false;
  if (args[1] === "graphql") return !has(args, /\bmutation\b/) && !has(args, /^--input/);
  const { values } = take(args, /^(?:-X|--method)$/);
  const isGet = values.every((method) => /^(?:GET|HEAD)$/i.test(method));
  return isGet && !has(args, /^--input|^-X./) && (values.length > 0 || !has(args, /^(?:-[fF]|--(?:raw-)?field)/));
}

const REDIS_READS =
  `get mget keys scan info ttl pttl type exists dbsize ping time lastsave role monitor strlen getrange hget hgetall hkeys
  hvals hlen hmget hscan hexists lrange llen lindex smembers scard sismember sscan srandmember zrange zrevrange
  zrangebyscore zcard zcount zscore zrank zscan xrange xlen xrevrange config/get client/list client/info memory/usage
  memory/stats memory/doctor slowlog/get slowlog/len object/encoding object/idletime object/freq cluster/info
  cluster/nodes cluster/slots cluster/shards acl/list acl/whoami command/count command/docs latency/latest
  latency/doctor xinfo/stream xinfo/groups xinfo/consumers pubsub/channels pubsub/numsub module/list`.split(/\s+/);

export function redisReads(args: Arguments): boolean {
  const { rest } = take(args, /^(?:-[hpanu]|--(?:user|pass))$/);
  const [command = "", action = ""] = rest.map((word) => word.toLowerCase());
  if (has(args, /^--(?:scan|stat|latency|bigkeys|memkeys|hotkeys)/)) return true;
  return REDIS_READS.includes(command) || REDIS_READS.includes(`${command}/${action}`);
}

/** Only calls of methods that are known to read. */
export function mongoReads(args: Arguments): boolean {
  const { values } = take(args, /^--eval$/);
  const calls =
    /^(?:find|findOne|count\w*|estimatedDocumentCount|distinct|getIndexes|stats|getCollection\w*|getSiblingDB|getMongo|getDBNames|getName|limit|skip|sort|projection|pretty|toArray|explain|status|serverStatus|hostInfo|version|hello|isMaster|conf|printjson|print|tojson|stringify|ObjectId|ISODate)$/;
  return (
    values.length > 0 &&
    values.every(
      (script) =>
        !/(?<![=!<>])=(?!=)/.test(script) &&
        [...script.matchAll(/([\w$]+)\s*\(/g)].every(([, name]) => calls.test(name!)),
    )
  );
}

/** Git Bash passes on a "/" at the beginning only if it is written twice. */
export const WINDOWS_LOOKS =
  /^(?:\/{0,2}(?:query|\?)|queryex|qc|compare|view|statistics|list|search|show|info|status|outdated)$/i;

export function readsScript(args: Arguments, option: RegExp, reads: (script: string) => boolean): boolean {
  const at = args.findIndex((arg) => option.test(arg));
  return at >= 0 && args.slice(0, at).every((arg) => arg.startsWith("-")) && reads(args[at + 1] ?? "");
}

// Decides whether a small script that is given to a program only reads: of sed, awk, a database, Node.js and Python. Only
// forms that are known to read count. If in doubt, a script writes.

/** What a reading script of sed consists of. The commands "w", "W" and "e" are missing, also behind an "s". */
const SED_PARTS = new RegExp(
  [
    String.raw`[\s;{}!,]+|#.*`,
    String.raw`[+~]?\d+|\$`,
    String.raw`\/(?:\\.|[^/\\\n])*\/[IM]*`,
    String.raw`[sy]([^\w\s\\]|_)(?:\\[\s\S]|(?!\1)[^\\])*\1(?:\\[\s\S]|(?!\1)[^\\])*\1[gpiImM\d]*`,
    String.raw`\\([^\\\n])(?:\\.|(?!\2)[^\\\n])*\2[IM]*`,
    String.raw`[btT:][ \t]*[\w.-]*|[aicrR][ \t\\].*`,
    "[pPdDgGhHxnNlqQzF=]",
  ].join("|"),
  "y",
);

export function sedOnlyReads(script: string): boolean {
  SED_PARTS.lastIndex = 0;
  while (SED_PARTS.lastIndex < script.length) if (!SED_PARTS.test(script)) return false;
  return true;
}

/** awk can write with "print > file", and run commands with "system" and "|". */
export function awkOnlyReads(script: string): boolean {
  let text = script.replace(/>\s*"\/dev\/std(?:err|out)"/g, "").replace(/"(?:\\.|[^"\\])*"/g, '""');
  if (/\bsystem\s*\(|(?<!\|)\|\s*(?:["&]|getline)/.test(text)) return false;
  // Between parentheses, ">" compares.
  for (let before = ""; before !== text; ) {
    before = text;
    text = text.replace(/\([^()]*\)/g, " ");
  }
  return !/\bprintf?\b[^;}\n]*(?:>|(?<!\|)\|(?!\|))/.test(text);
}

const SQL_LOOKS =
  /^(?:show|describe|desc|use)\b|^pragma\s+(?:\w+\.)?(?:\w+_(?:list|x?info|check)\b|(?!optimize|wal_)\w+$)/i;
const SQL_QUERY = /^(?:select|explain|with|values|table)\b/i;
const SQL_CHANGE =
  /\b(?:insert|update|delete|drop|alter|create|truncate|merge|grant|revoke|call|copy|into|vacuum|reindex|lock|setval|nextval|pg_(?:terminate|cancel|reload|rotate|switch|create|drop|promote|log|advisory)\w*|lo_\w+|dblink\w*|load_extension|writefile|load_file)\b/i;
/** Commands of the clients of PostgreSQL and SQLite. */
const CLIENT_LOOKS =
  /^(?:\\(?:d\w*[+S]*|l\+?|c|x|z|timing|pset|sf\+?|sv\+?|conninfo|encoding)(?:\s|$)|\.(?:schema|fullschema|tables|databases|index(?:es)?|indices|dump|mode|headers?|width|show|stats|dbinfo|timer|separator|nullvalue|version)\b)/;

export function sqlOnlyReads(script: string): boolean {
  const text = script.replace(/--.*|\/\*[\s\S]*?\*\//g, " ").replace(/'[^']*'|"[^"]*"|`[^`]*`/g, "''");
  const statements = text.split(/;|\\G/).map((statement) => statement.trim());
  return statements.every(
    (statement) =>
      statement === "" ||
      CLIENT_LOOKS.test(statement) ||
      SQL_LOOKS.test(statement) ||
      (SQL_QUERY.test(statement) && !SQL_CHANGE.test(statement)),
  );
}

/**
 * A script only reads if it calls nothing but functions that do. Texts are left out, but for those of "`", which may hold
 * calls.
 */
function callsOnly(script: string, known: RegExp): boolean {
  const code = script.replace(/'(?:\\.|[^'\\\n])*'|"(?:\\.|[^"\\\n])*"/g, "0");
  if (/[\])0]\s*\(|\w`/.test(code)) return false;
  return [...code.matchAll(/([\w$]+)\s*\(/g)].every(([, name = ""]) => known.test(name));
}

const JS_MODULE =
  /\b(?:require|import)\s*\(\s*(["'])(?:[\w@./-]+\.json|(?:node:)?(?:fs|os|path|process|url|util))\1\s*\)/g;
const JS_CALLS =
  /^(?:if|for|while|switch|return|typeof|catch|function|log|table|error|stringify|parse|keys|values|entries|fromEntries|join|split|trim|slice|sort|map|filter|forEach|find|some|every|flat|flatMap|reduce|includes|startsWith|endsWith|match|matchAll|test|replace|replaceAll|toString|toFixed|toISOString|toLocaleString|readFileSync|readdirSync|statSync|existsSync|resolve|relative|basename|dirname|extname|cwd|memoryUsage|uptime|cpus|totalmem|freemem|homedir|tmpdir|platform|hostname|arch|release|type|now|Date|Number|String|Set|Map|isArray|max|min|round|floor|inspect)$/;

export function javaScriptOnlyReads(script: string): boolean {
  return callsOnly(script.replace(JS_MODULE, " "), JS_CALLS);
}

const PY_FILE = /\bopen\(\s*(["'])[^"'\n]*\1\s*(?:,\s*["']r[bt]?["']\s*)?(?:,\s*encoding\s*=\s*["'][\w-]+["']\s*)?\)/g;
const PY_CALLS =
  /^(?:print|if|for|in|while|return|and|or|not|len|dir|type|str|int|float|repr|list|dict|set|tuple|sorted|sum|min|max|round|range|enumerate|zip|any|all|isinstance|vars|help|join|split|strip|splitlines|startswith|endswith|replace|format|get|keys|values|items|read|readlines|load|loads|safe_load|dumps|version|getenv|listdir|exists|isfile|isdir|getsize|getcwd|abspath|basename|dirname|find_spec|python_version|system|machine|platform|getsitepackages|get_paths|now|today|isoformat|strftime|fromtimestamp|b64decode|b64encode|hexdigest|md5|sha256|encode|decode|reader|DictReader|Counter|defaultdict|most_common|Decimal|quantize|abs|append|count|lower|upper|lstrip|rstrip|findall|search|match|sub|strptime)$/;

export function pythonOnlyReads(script: string): boolean {
  // "system" tells the name of the system in one module, and runs a command in another.
  return !/\bos\b[^;\n]*\bsystem\b/.test(script) && callsOnly(script.replace(PY_FILE, " "), PY_CALLS);
}

const PERL_WORDS =
  /^(?:print|printf|say|if|unless|and|or|not|while|for|foreach|my|join|split|sort|keys|values|length|lc|uc|sprintf|next|last|chomp|reverse|push|map|grep|defined|substr|scalar|BEGIN|END|eof|x|eq|ne|lt|gt|STDERR)$/;

/** Filters of lines, such as "print if /error/". */
export function perlOnlyReads(script: string): boolean {
  const code = script
    .replace(/"(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'/g, "0")
    .replace(/\b(?:s|tr|y)([/|#!,])(?:\\.|(?!\1)[^\\])*\1(?:\\.|(?!\1)[^\\])*\1[gimsxrcd]*(?!\w)/g, "0")
    .replace(/(?:\bm)?\/(?:\\.|[^/\\\n])*\/[gimsxo]*(?!\w)/g, "0")
    .replace(/[$@%]#?\{?\^?\w+\}?/g, "0");
  return (
    !/[`|]|[<>]\s*0/.test(code.replaceAll("||", "")) &&
    (code.match(/[A-Za-z_]\w*/g) ?? []).every((word) => PERL_WORDS.test(word))
  );
}

// What a secret looks like. Reports, logs, share packages and the test of MCP servers all ask here. A secret is known by
// the name that it stands under, by its place in an address or a command, or by its own form.
import { PERSONAL_KEY_PREFIX, PROVIDER_KEY_PREFIX } from "../config/credential-prefixes.ts";

export const REDACTED = "[REDACTED]";

// --- Keys, wherever they stand ---------------------------------------------------------------------------------------

/**
 * How the keys of known services begin. It can't be complete: whatever looks random counts as a key, too.
 */
const KEY_BEGINNINGS = [
  PROVIDER_KEY_PREFIX,
  PERSONAL_KEY_PREFIX,
  // Stripe, GitHub, GitLab, Slack
  String.raw`[spr]k_(?:live|test)_|whsec_|gh[oprsu]_|github_pat_|gl(?:pat|ptt|rt|dt|ft|soat|oas)-|xox[a-z]-|xapp-|xoxe\.`,
  // Amazon, Google, Alibaba, Tencent, Databricks, Twilio, Meta
  String.raw`A[KS]IA(?=[A-Z\d]{12})|AIza|ya29\.|GOCSPX-|LTAI(?=\w{12})|AKID(?=\w{12})|dapi(?=[\da-f]{16})|(?:AC|SK)(?=[\da-f]{32})|EAA[A-Z]`,
  // Packages, models, and tools that MCP servers reach. Other names begin like the first ones, so their length counts.
  String.raw`(?:hf_|npm_|pypi-|gsk_|xai-|r8_|pplx-|fw_|jina_|secret_|ntn_|ph[cx]_|SG\.)(?=[A-Za-z\d]{20})`,
  "rubygems_|dckr_(?:pat|oat)_|tvly-|nvapi-|apify_api_|lin_(?:api|oauth)_|figd_|sbp_|sb_secret_|do[opr]_v1_|ATATT|ATCTT",
  String.raw`nfp_|shp(?:at|ca|pa|ss)_|sntry[su]_|NRAK-|gl(?:sa|c)_|PMAK-|hvs\.|tskey-`,
  // DingTalk's signatures, Feishu's tokens, Baidu
  String.raw`SEC(?=[\da-f]{32})|[atu]-g1(?=\w{16})|bce-v3\/`,
].join("|");

/** The dots are those of signed tokens, which begin with "eyJ". */
const KNOWN_KEY = new RegExp(
  String.raw`(?<![A-Za-z\d])(?:(?:${KEY_BEGINNINGS})[\w-]{8,}|eyJ[\w-]{8,}(?=\.|$|[^\w-]))[\w.+/=~-]*`,
  "g",
);
const PRIVATE_KEY =
  /-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----[\s\S]*?(?:-----END [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----|$)/g;
/** The token of a Telegram bot, and the keys of Zhipu. */
const KEY_IN_TWO_PARTS = /(?<!\d)\d{8,10}:[\w-]{35}(?![\w-])|(?<!\w)[\da-f]{32}\.[A-Za-z\d]{16}(?!\w)/g;

/** Not in a path: documents and videos have random names there, and people remember their links. */
const WORD = /(?<![\w/-])[A-Za-z\d][\w-]{15,199}(?![\w-])/g;
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
/** Messages, requests and calls have random names as well, by which a failure can be followed. */
const ID_BEGINNING =
  /^(?:msg|req|request|toolu|srvtoolu|call|resp|run|thread|asst|file|chatcmpl|gen|evt|ses|session|task|batch|fc|rs|item|trace|span)[-_]/i;

/** Letters and digits change often. Numbers in hexadecimal, such as the names of commits, aren't random enough. */
function isRandom(part: string): boolean {
  if (part.length < 16 || /^(?:[\da-f]+|\D+|\d+)$/i.test(part)) return false;
  const runs = part.match(/[A-Z]+|[a-z]+|\d+/g) ?? [];
  const isMixed = /[A-Z]/.test(part) && /[a-z]/.test(part);
  // The names of functions change between letters and digits, too, but less often.
  const longest = isMixed ? (part.length < 24 ? 2 : 2.6) : 3;
  const numbers = runs.filter((run) => /\d/.test(run)).length;
  return part.length / runs.length < longest && numbers > (part.length < 28 ? 1 : 0);
}

const isRandomWord = (word: string) =>
  !UUID.test(word) && !ID_BEGINNING.test(word) && word.split(/[-_]/).some(isRandom);

/** Strikes out keys wherever they stand, and nothing else: for texts that a person reads. */
export function redactKeys(text: string, mark = REDACTED): string {
  return text
    .replace(PRIVATE_KEY, mark)
    .replace(KNOWN_KEY, mark)
    .replace(KEY_IN_TWO_PARTS, mark)
    .replace(WORD, (word) => (isRandomWord(word) ? mark : word));
}

// --- Names -----------------------------------------------------------------------------------------------------------

const SECRET_NAMES = [
  "(?:api|access|account|private|encryption|signing|subscription|shared)[-_ ]?key",
  "secret(?!ar)",
  "(?:access|refresh|auth|id|bot|session|security)[-_]?token",
  "authorization|authentication|credential",
  "passw(?:or)?d|passphrase|webhook|download[-_]?code",
].join("|");

/** Names that can also mean other things. Whether it is a secret then depends on the value. */
const VAGUE_NAMES = "key|auth|pass|pwd|pat|sig|signature|session|sid|ak|sk|dsn|token\\w{0,20}";

const SECRET_NAME = new RegExp(`${SECRET_NAMES}|cookie|(?:^|[-_.])(?:token|pwd|pass|pat|auth|bearer|ak|sk|key)$`, "i");
const SECRET_NAME_IN_CAPITALS = /[a-z\d](?:Token|Key|Pwd)$/;
/** The value of such an option is a place, a number or a choice. */
const HARMLESS_ENDING =
  /(?:file|path|dir|type|mode|method|limit|count|size|length|timeout|ttl|url|uri|endpoint|name|enabled|provider|format|scheme|id)$/i;

/** Whether what stands under this name may be a secret. */
export const mayNameSecret = (name: string): boolean => SECRET_NAME.test(name) || SECRET_NAME_IN_CAPITALS.test(name);

/** Whether the value of a variable, header or option with this name is a secret, and not only something about one. */
export const isSecretName = (name: string): boolean => mayNameSecret(name) && !HARMLESS_ENDING.test(name);

// --- Texts -----------------------------------------------------------------------------------------------------------

/** Quoted texts, also those inside an escaped JSON text, or whatever stands up to the next separator. */
const VALUE = [
  String.raw`\[[^\][\s]{1,20}\]`,
  String.raw`"[^"\\]*(?:\\.[^"\\]*)*"`,
  String.raw`'[^'\\]*(?:\\.[^'\\]*)*'`,
  String.raw`\\"[^"\\]*(?:\\[^"][^"\\]*)*\\"`,
  String.raw`[^,;&\s}\]"']+`,
].join("|");
const SIGN = String.raw`(?:\\?["'])?\s{0,9}(?:=>|[:=：])\s{0,9}`;

/** Programs that take a password behind a single letter, which means other things to others. */
const PASSWORD_LETTERS = [
  [
    String.raw`mysql\w{0,9}|mariadb[\w-]{0,9}|mongo\w{0,9}|sshpass|7z[ar]?|(?:un)?rar|(?:docker|podman|az)\s+login`,
    "p",
  ],
  [String.raw`zip|unzip|sqlcmd|mosquitto_\w{3}`, "P"],
  ["redis-cli", "a"],
  [String.raw`ldap\w{3,9}`, "w"],
  [String.raw`openssl\s+enc`, "k"],
].map(
  ([programs, letter]) =>
    // Two numbers are the ports of a container with the program's name.
    new RegExp(
      String.raw`((?<![\w.-])(?:${programs})(?:\.exe)?(?![\w.-])[^\n|;&]{0,200}?\s-${letter})(?!\s*-|\s*[\d.]+:\d)\s?(?:"[^"\n]*"|'[^'\n]*'|\S+)`,
      "g",
    ),
);

/** The first group stays, and the rest is struck out. */
const NAMED: readonly RegExp[] = [
  /((?:set-)?cookie["']?[ \t]{0,9}[:=][ \t]{0,9})(?:"[^"]*"|'[^']*'|[\w.-]{1,80}=[^\r\n]+)/gi,
  /((?:authorization|authentication)["']?\s{0,9}[:=]\s{0,9}["']?)(?:bearer|basic|token)\s+[^\s,;"']+/gi,
  new RegExp(
    String.raw`([?&](?:[\w-]{0,64}(?:${SECRET_NAMES}|token)[\w-]{0,64}|key|sig|signature|ak|sk|code)=)[^&#\s"'<>]+`,
    "gi",
  ),
  new RegExp(`((?:(?:${SECRET_NAMES})[\\w-]{0,64}|token)${SIGN})(?:${VALUE})`, "gi"),
  // An option with its value in the next word.
  new RegExp(
    String.raw`((?<![\w-])--?(?:[\w-]{0,40}(?:${SECRET_NAMES}|token)|pwd|(?:store|key)?pass|[uo]pw|pat|key)[ \t]+)(?!-)(?:${VALUE})`,
    "gi",
  ),
  /((?<!\S)(?:-[uU][ =]?|--(?:proxy-)?user[ =])["']?[^\s:"']{1,80}:)(?!\d+(?!\S)|\/\/)[^\s"']+/g,
  ...PASSWORD_LETTERS,
  /(\becho\s+(?:-\w\s+)?)(?:"[^"\n]*"|'[^'\n]*'|[^\s|]+)(?=\s*\|\s*(?:sudo\s[^\n|]{0,80}?-S|[^\n|]{0,200}--password-stdin)\b)/g,
  /(\bidentified\s(?:[^\n'"]{0,40}\s)?by\s+)'[^'\n]*'/gi,
  /((?:密码|口令|密钥|令牌|凭证|凭据|授权码|提取码)[ \t]{0,9}(?:[:：=]|是|为)[ \t]{0,9})(?=["']?[!-~]{4})(?:"[^"]*"|'[^']*'|[^\s"'，。；]+)/g,
  // The password in an address, and the path of a webhook: anybody who knows it can write there.
  /((?<![a-z\d+.-])[a-z][a-z\d+.-]{0,30}:\/\/[^\s/@:"'<>]{0,200}:)[^\s"'<>@]{1,400}(?=@)/gi,
  // Without a scheme, as in "user:password@tcp(db:3306)/shop".
  /((?<![^\s"'=;,{(])[^\s:/@="'(]{1,80}:)[^\s"'<>]{1,200}(?=@(?:tcp|unix)\()/g,
  /(https?:\/\/(?:hooks?\.[^\s/"'<>]{1,200}|[^\s"'<>]{1,300}?\/(?:web)?hooks?)\/)[^\s"'<>]+/gi,
];
const SCHEME = /\b(?:bearer\s+[\w.~+/=-]+|basic\s+(?=[A-Za-z+/]*[\d=])[A-Za-z\d+/=]{8,})/gi;
const VAGUE = new RegExp(String.raw`((?<![\w-])[\w-]{0,40}?(?:${VAGUE_NAMES})${SIGN})(${VALUE})`, "gi");
/** As in "API key '9f86…' is not valid", "密码 a8Ch…", a list of headers, or XML. */
const SPOKEN = new RegExp(
  String.raw`((?:${SECRET_NAMES}|key|token|密码|口令|密钥|令牌|授权码)(?:\s(?:provided|is|was))?[\s"'“‘「:：=>,]{1,6})((?:(?!["'<>,;])[!-~]){6,400})`,
  "gi",
);
/** These words can also be followed by ordinary names and numbers. */
const KEY_OR_TOKEN = /^(?:key|token)/i;
const LETTERS_AND_DIGITS = /^(?=.*[a-z])(?:\D*\d){3}/i;
/** An address may name a key in place of a user. */
const KEY_AS_USER = /(:\/\/)([\w.~%-]{16,400})(?=@)/g;

/** A password may be a plain word. "PWD" is also the current folder. */
const PASSWORD_NAME = /(?:^|[-_]|[a-z])(?:pass|pwd)\W*$/i;
const PLACE_OR_CHOICE = /^(?:[/~.]|[a-z]:\\|\d{1,3}$|true$|false$)/i;

/** Strikes out all secrets of a text that only programs and their developers read, such as a log. */
export function redactSecrets(text: string, mark = REDACTED): string {
  const named = NAMED.reduce((rest, pattern) => rest.replace(pattern, `$1${mark}`), text.replace(PRIVATE_KEY, mark));
  const strikeUnlessHarmless = (all: string, name: string, value: string) => {
    const bare = value.replace(/^\\?["']|\\?["']$/g, "");
    const isHarmless = PASSWORD_NAME.test(name) ? PLACE_OR_CHOICE.test(bare) : UUID.test(bare) || isPlain(bare);
    return bare.includes(mark) || isHarmless ? all : name + mark;
  };
  const strikeSpoken = (all: string, name: string, value: string) =>
    KEY_OR_TOKEN.test(name) && !LETTERS_AND_DIGITS.test(value) ? all : strikeUnlessHarmless(all, name, value);
  return redactKeys(
    named
      .replace(SCHEME, mark)
      .replace(VAGUE, strikeUnlessHarmless)
      .replace(SPOKEN, strikeSpoken)
      .replace(KEY_AS_USER, strikeUnlessHarmless),
    mark,
  );
}

// --- Plain words -----------------------------------------------------------------------------------------------------

/** Letters with a few digits, such as "v2", "utf8" or "64bit", a number, a size, or a date. */
const PLAIN_PART =
  /^(?:\d{2,5}x\d{2,5}|\p{L}{1,24}|\p{L}{1,12}\d{1,4}\p{L}{0,2}|\d{1,4}\p{L}{1,4}|\d{1,6}|(?:19|20)\d{6})$/u;
/** Matches letters that are hardly ever next to each other in words, and too many consonants in a row. */
const ODD_LETTERS =
  /[b-df-hj-np-tv-xz]{6}|^(?=.{9}).*(?:q(?![ul])|j[b-df-hk-nrtv-xz]|[vwxz]j|x[jkqzrnd]|v[b-df-hjkmnpqtvwxz]|w[vxqz]|z[xvwqkfpd]|[bgkpqz]x|[fgkpz]q)/i;

/** Whether small letters are followed by capitals more often than in ordinary names. */
function hasOddCapitals(part: string): boolean {
  const changes = part.match(/[a-z](?=[A-Z])/g)?.length ?? 0;
  return changes > part.length / 4;
}

const SEPARATORS = /[^\p{L}\d]+/u;

/**
 * Whether a text consists of nothing but plain words and numbers, as the names of packages, files and hosts do. If in
 * doubt, it doesn't.
 */
export function isPlain(text: string): boolean {
  // Six digits alone may be a password; behind a name they are a number.
  if (/^\d{6}$/.test(text) || text.replace(KNOWN_KEY, "") !== text) return false;
  // The digest of a container image isn't a secret.
  const parts = text.replace(/\bsha256:[\da-f]{64}\b/g, "").split(SEPARATORS);
  return parts.every(
    (part) => part === "" || (PLAIN_PART.test(part) && !ODD_LETTERS.test(part) && !hasOddCapitals(part)),
  );
}

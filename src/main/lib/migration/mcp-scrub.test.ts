import { expect, test } from "vitest";
import { scrubMcpCredentials } from "./mcp-scrub.ts";

const SECRET = "s3cr3tVALUE42";
const scrub = (server: object) => scrubMcpCredentials({ servers: { server } }).servers.server;

test.for<object>([
  { env: { GITHUB_TOKEN: SECRET }, headers: { "X-Tenant": SECRET }, oauth: { clientSecret: SECRET }, apiKey: SECRET },
  { url: `https://me:${SECRET}@mcp.example.com/sse?key=${SECRET}#${SECRET}` },
  { url: `https://mcp.example.com/sk-${SECRET}/sse` },
  { args: ["mcp-remote", "https://mcp.example.com", "--header", `Authorization: Bearer ${SECRET}`] },
  {
    args: [
      "--header",
      `Authorization:Basic ${SECRET}`,
      "-H",
      `Cookie: a=b; sid=${SECRET}`,
      "-H",
      `X-Api-Key: ${SECRET}`,
    ],
  },
  { args: [`--header=Authorization: Token ${SECRET}`, `--env=API_KEY=${SECRET}`, "Bearer", SECRET] },
  { args: ["--access-token", SECRET, `--api-key=${SECRET}`, "-e", `SLACK_BOT_TOKEN=${SECRET}`, `ghp_${SECRET}`] },
  { args: ["--config", `{"apiKey":"${SECRET}","region":"eu"}`, `"{\\"password\\": \\"${SECRET}\\"}"`] },
  {
    args: [`postgresql://app:${SECRET}@db:5432/shop`, `--dsn=mysql://root:${SECRET}@db/x`, `redis://:${SECRET}@cache`],
  },
  { args: [`Server=db;User Id=sa;Password=${SECRET};`, `jdbc:sqlserver://db;password=${SECRET}`] },
  { args: ["-c", `export TOKEN="two ${SECRET}" && npx server --password '${SECRET} x' --use glpat-${SECRET}`] },
  { command: `env API_KEY=${SECRET} npx server --token ${SECRET} https://x.example.com/?t=${SECRET}` },
  { command: ["npx", "server", "--secret", SECRET], transport: { type: "http", headers: { Authorization: SECRET } } },
  { description: `我的 token：${SECRET}\n或者用 sk-${SECRET}，或者 bearer ${SECRET}，password = ${SECRET}` },
  { args: ["--pwd", SECRET, "--pat", SECRET, "--pass", SECRET, "-p", SECRET, "-u", `lin:${SECRET}`, `-p${SECRET}`] },
  { command: `mysql -u root -p${SECRET} && curl -u lin:${SECRET} -p '${SECRET} x' --user=lin:${SECRET}` },
  { args: ["-u", `https://lin:${SECRET}@x.example.com`, "--user", `ghp_${SECRET}`, "-u", `sk-${SECRET}:`] },
  { args: ["-u", "--token", SECRET, "-p", "--api-key", SECRET], command: `agent -p --api-key ${SECRET}` },
  { description: `账号 lin，密码：${SECRET}；口令是 ${SECRET}`, name: `eyJhbGciOiJIUzI1NiJ9.${SECRET}.${SECRET}` },
  { url: `https://hooks.example.com/services/T0/${SECRET}`, args: [`https://a.example/bot/v2/hook/${SECRET}`] },
  { url: `https://mcp.example.com/u/${SECRET}${SECRET}/sse` },
  { command: "docker", args: ["run", "-e", `NOTION=${SECRET}`, `-eDB=${SECRET}`, `--env=FOO_PASS=${SECRET}`, "x"] },
  { args: [`hf_${SECRET}`, `mongodb+srv://lin:${SECRET}@cluster0.x.mongodb.net/a`, `--to=Server=db;Pwd=${SECRET};`] },
  { args: ["-p", "Sommer2024!", "密码：geheim99"] },
  { args: ["--dsn", "app:geheim99@tcp(db:3306)/shop", "--dsn=app:geheim99@/shop", "app:geheim99@db:3306/shop"] },
  { command: "server app:geheim99@unix(/run/db.sock)/shop", description: "app:geheim99@tcp(db)/shop" },
  { args: ["-u", "root", "-p", "geheim99"], command: "sh -c \"export DB_PASSWORD='geheim99' && npx server\"" },
])("no secret is left of %j", (server) => {
  expect(JSON.stringify(scrub(server))).not.toMatch(new RegExp(`${SECRET}|Sommer2024|geheim99`));
});

test("a mark stands where something was taken out, also a plain word behind a telling name", () => {
  const server = {
    command: "env API_KEY=abc npx server",
    args: [
      "--token",
      "abc",
      "-u",
      "lin:12345678",
      "-e",
      "DB_PASS=abc",
      '{"token":"abc"}',
      "postgres://app:abc@db:5432/a",
      "app:abc@tcp(db:3306)/a?parseTime=true",
      "jdbc:mysql://app:abc@db:3306/a",
    ],
    url: "https://a.example/mcp?key=abc&version=2",
    env: { A: "abc" },
  };
  expect(scrub(server)).toEqual({
    command: "env API_KEY=[请填写] npx server",
    args: [
      "--token",
      "[请填写]",
      "-u",
      "lin:[请填写]",
      "-e",
      "DB_PASS=[请填写]",
      '{"token":"[请填写]"}',
      "postgres://app:[请填写]@db:5432/a",
      "app:[请填写]@tcp(db:3306)/a?parseTime=true",
      "jdbc:mysql://app:[请填写]@db:3306/a",
    ],
    url: "https://a.example/mcp?key=[请填写]&version=2",
    env: { A: "" },
  });
});

test.each([
  {
    type: "stdio",
    command: "docker",
    args: [
      "run",
      "--port=8080",
      "--viewport=1280x720",
      "ghcr.io/keycloak/keycloak:26",
      "https://auth.example.com:8443/mcp",
      "task-management",
      "-p",
      "8080:80",
      "-u",
      "1000:1000",
      "-path",
      "https://mcp.example.com/projects/v2/knowledge-base-2024/sse",
      "-e",
      "LOG_LEVEL=debug",
    ],
    description: "Reads the task list",
    enabled: true,
    port: 8080,
  },
  {
    command: "npx",
    args: [
      "-y",
      "-p",
      "@a/server-filesystem@2025.8.21",
      "npm:server@1.2.3",
      "jdbc:oracle:thin:@db:1521/orcl",
      "server",
      "/Users/lin/Documents/2024 报告",
    ],
  },
  { command: "sh", args: ["-c", "mkdir -p logs && npx -y server --max-tokens 4096 --key-file keys/id.pem > logs/out"] },
])("what is no secret stays, so that %j starts", (server) => {
  expect(scrub(server)).toEqual(server);
});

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
])("no secret is left of %j", (server) => {
  expect(JSON.stringify(scrub(server))).not.toContain(SECRET);
});

test("a password of digits behind a user's name is one, too", () => {
  const server = { command: "curl -u lin:12345678", args: ["-u", "lin:12345678"] };
  expect(scrub(server)).toEqual({ command: "curl -u lin:", args: ["-u", "lin:"] });
});

test("what is no secret stays, so that the server can be set up again", () => {
  const plain = {
    type: "stdio",
    command: "docker",
    args: [
      "run",
      "--port=8080",
      "ghcr.io/keycloak/keycloak:26",
      "https://auth.example.com:8443/mcp",
      "task-management",
      "-p",
      "8080:80",
      "-u",
      "1000:1000",
      "-path",
      "https://mcp.example.com/projects/v2/knowledge-base-2024/sse",
    ],
    description: "Reads the task list",
    enabled: true,
    port: 8080,
  };
  expect(scrub(plain)).toEqual(plain);
  expect(
    scrub({ command: "env API_KEY=abc npx server", args: ["--token", "abc", "--key=abc", "x"], env: { A: "abc" } }),
  ).toEqual({
    command: "env API_KEY= npx server",
    args: ["--token", "", "--key=", "x"],
    env: { A: "" },
  });
});

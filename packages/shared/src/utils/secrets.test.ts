import { expect, test } from "vitest";
import { isPlain, isSecretName, redactKeys, redactSecrets } from "./secrets.ts";

const RANDOM = "Xq7Lk2Rz9Bv4Tn1Wd8Gh5Jm3Pc6Ys0Fa";
const HEX = "9f86d081884c7d659a2feaa0c55ad015";

test.each([
  `Incorrect API key provided: sk-proj-${RANDOM}.`,
  `remote refused ghp_${RANDOM}`,
  `hf_${RANDOM} and npm_${RANDOM}, from a service that nobody knows: acme_${RANDOM}`,
  `Invalid token ${RANDOM}`,
  `connect postgres://app:${RANDOM}@db:5432/shop; mysql://root:p@ss/w#${RANDOM}@db; DSN=root:${HEX}@tcp(db:3306)/shop`,
  `AWS_SECRET_ACCESS_KEY=${RANDOM} DB_PASS=${RANDOM} DEEPSEEK_KEY=${HEX}`,
  `eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.${RANDOM}`,
  `-----BEGIN RSA PRIVATE KEY-----\n${RANDOM}\n-----END RSA PRIVATE KEY-----`,
  `https://hooks.slack.com/services/T01/B01/${RANDOM} https://open.feishu.cn/open-apis/bot/v2/hook/${HEX}`,
  `https://api.telegram.org/bot123456789:${RANDOM}abc/getMe`,
  `Authorization: Basic ${RANDOM} then Bearer ${RANDOM}`,
  `Cookie: a=b; sid=${HEX}`,
  `curl -u lin:${HEX} x; mysql -u root -p${HEX} shop; npx server --api-key ${HEX} --token=${HEX}`,
  `redis-cli -h db -a ${HEX} ping; mongosh -u lin -p '${HEX} x'; 7z x -p${HEX} a.7z; unzip -P ${HEX} a.zip; sqlcmd -U sa -P ${HEX}`,
  `mariadb-dump -u root -p${HEX} shop; mysql.exe -u root -p${HEX}`,
  `curl -ulin:${HEX} x; curl --proxy-user lin:${HEX} x; pdftotext -upw ${HEX} a.pdf; keytool -storepass ${HEX}; ldapsearch -w ${HEX}`,
  `echo ${HEX} | sudo -S apt update; echo "${HEX}" | docker login --password-stdin; CREATE USER lin IDENTIFIED BY '${HEX}'`,
  `Server=db;Uid=sa;Pwd=${HEX};AccountKey=${RANDOM}==;`,
  `{"apiKey":"${HEX}"} "{\\"clientSecret\\":\\"${HEX} x\\"}" GET /y?api_key=${HEX}&sig=${HEX}`,
  `我的密码是${HEX}，连不上；密钥：${HEX}；账号 lin 密码 ${HEX}`,
  `401 invalid key ${HEX}. API key '${HEX}' is not valid. Incorrect API key provided: ${HEX}`,
  `['x-api-key', '${HEX}'] <password>${HEX}</password> 'password' => '${HEX}', docker login -u lin -p ${HEX}`,
  `fatal: Authentication failed for 'https://${HEX}@git.example.com/a.git/'`,
])("no secret is left of %j", (text) => {
  const redacted = redactSecrets(text);
  for (const secret of [RANDOM, HEX]) expect(redacted).not.toContain(secret);
});

test("texts that explain a failure aren't removed", () => {
  const text = `session: 0b9f6c1e-7a52-4c1d-9d0e-3f4a5b6c7d8e, request req_011CSHoEeqs5C35K2UUqR7Fy, commit ${HEX}
error code: 401, max_tokens: 4096, primary key: id, Key createVelmoraBashToolOptions2 is missing, key 20261228001, model claude-3-5-sonnet-20241022. Basic authentication failed
at createVelmoraBashToolOptions2 (/home/lin/accounts/${HEX}/a.ts:1:2) PWD=/home/lin Cookie: 黄油 100 克
docker run --name mysql -p 3306:3306 mysql:8; docker run --name mongo -p 127.0.0.1:27017:27017 mongo; unzip -p a.zip b.xml; nuclei -u https://example.com; echo "done" | sudo tee a
文档 https://docs.example.com/d/${RANDOM}/edit，公司的密码是每 90 天要换的`;
  expect(redactSecrets(text)).toBe(text);
  expect(redactKeys("password: a, sk-0123456789 end")).toBe("password: a, [REDACTED] end");
});

test("distinguishes plain words from secrets, and names of secrets from other names", () => {
  const plain = [
    "@modelcontextprotocol/server-filesystem@2025.8.21",
    "ghcr.io/keycloak/keycloak:26",
    "/home/lin/项目 2024/data.db",
    "C:\\Program Files\\nodejs\\node.exe",
  ];
  expect(plain.filter((text) => !isPlain(text))).toEqual([]);
  expect([RANDOM, HEX, "s3cr3tVALUE42", "qzvxkjwpmtbghdfs"].filter(isPlain)).toEqual([]);
  const names = ["GITHUB_TOKEN", "api-key", "botToken", "--password", "X-Api-Key", "KEY", "AUTH"];
  expect(names.filter((name) => !isSecretName(name))).toEqual([]);
  expect(["hotkey", "--token-limit", "--key-file", "author", "secretary", "maxTokens"].filter(isSecretName)).toEqual(
    [],
  );
});

test("a text of a million characters without a space is checked quickly", () => {
  const pieces = ["passwordtoken='authorization\"?api_key", "http://x/hook", "eyJ", "key=", "token ", "A1b"];
  const start = performance.now();
  for (const piece of pieces) redactSecrets(piece.repeat(1_000_000 / piece.length));
  expect(performance.now() - start).toBeLessThan(10_000);
});

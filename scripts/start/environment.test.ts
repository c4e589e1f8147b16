import { delimiter } from "node:path";
import { expect, test } from "vitest";
import { programEnvironment, serviceEnvironment } from "./environment.ts";

test("the program gets the service's address, but neither the provider's key nor what npm adds for its scripts", () => {
  const path = ["/program/node_modules/.bin", "/node_modules/.bin", "/npm/node-gyp-bin", "/usr/bin"].join(delimiter);
  const env = {
    PATH: path,
    HOME: "/home/me",
    NO_PROXY: "intra.example",
    INIT_CWD: "/x",
    npm_config_audit: "",
    npm_config_registry: "https://packages.example",
    VELMORA_MODEL_API_KEY: "key",
  };
  expect({ ...programEnvironment(env), ...serviceEnvironment(env, "http://127.0.0.1:20001") }).toEqual({
    PATH: "/usr/bin",
    HOME: "/home/me",
    NO_PROXY: "intra.example,127.0.0.1,localhost",
    no_proxy: "intra.example,127.0.0.1,localhost",
    npm_config_registry: "https://packages.example",
    VELMORA_PERSONAL_API_URL: "http://127.0.0.1:20001",
  });
});

test("on Windows, a program in the folder that is looked at isn't taken for one of the system's", () => {
  expect(programEnvironment({}, "win32")).toEqual({ NoDefaultCurrentDirectoryInExePath: "1" });
});

test("the phone is led to the service's own port, unless the person names an address", () => {
  const remoteOf = (env: NodeJS.ProcessEnv) =>
    serviceEnvironment(env, "", "http://127.0.0.1:20002").VELMORA_REMOTE_ORIGIN;
  expect(remoteOf({})).toBe("http://127.0.0.1:20002");
  expect(remoteOf({ VELMORA_REMOTE_ORIGIN: "https://phone.example" })).toBe("https://phone.example");
});

// Where people get the tools that agents need: the official sites.

const NODE = "https://nodejs.org";
const GIT = "https://git-scm.com";
const OFFERED_NODE = "22.13.1";

/** For people to read and choose from. The first two are also the ids of installers. */
export const DOWNLOAD_PAGES = {
  nodejs: `${NODE}/en/download/`,
  "git-for-windows": "https://github.com/git-for-windows/git/releases/latest",
  git: `${GIT}/downloads`,
  wsl: "https://learn.microsoft.com/zh-cn/windows/wsl/install",
};

const nodeInstaller = (ending: string) => `${NODE}/dist/v${OFFERED_NODE}/node-v${OFFERED_NODE}${ending}`;

export function getDownloadUrls(platform: string): { nodejs: string; git: string } {
  if (platform === "darwin") return { nodejs: nodeInstaller(".pkg"), git: `${GIT}/download/mac` };
  if (platform === "win32") return { nodejs: nodeInstaller("-x64.msi"), git: DOWNLOAD_PAGES["git-for-windows"] };
  if (platform === "linux") return { nodejs: DOWNLOAD_PAGES.nodejs, git: `${GIT}/download/linux` };
  return { nodejs: `${NODE}/`, git: `${GIT}/` };
}

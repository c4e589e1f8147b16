// Opens the personal account with what it needs of the core.
import { join } from "node:path";
import { initializePersonalDesktop } from "../../personal/desktop-account.ts";
import {
  setOfficialCloudOwnerResolver,
  setPersonalRuntimeAuthorizer,
  setPersonalRuntimeReleaser,
} from "../lib/models/channel-credentials.ts";
import {
  createChannel,
  getChannelById,
  listChannels,
  refreshOfficialChannel,
  updateChannel,
} from "../lib/models/channel-manager.ts";
import { followModelList } from "../lib/models/offered-model.ts";
import type { OfficialModelAuthorizer } from "../lib/run/contracts.ts";
import { getUserProfile, updateUserProfile } from "../lib/settings/user-profile.ts";
import { seedDefaultSkills } from "../lib/storage/default-skills.ts";
import { recordFailedApiRequest } from "../lib/support/failed-requests.ts";
import { holdWork } from "./hold-work.ts";
import type { StartContext } from "./start-context.ts";

let authorize: OfficialModelAuthorizer | undefined;

export function openAccount(context: StartContext): Promise<void> {
  const { host, dataRoot, say } = context;
  return initializePersonalDesktop(dataRoot, {
    packaged: host.app.packaged,
    version: host.app.version,
    secrets: host.secrets,
    configFolder: join(import.meta.dirname, ".."),
    channels: {
      listChannels,
      getChannelById,
      createChannel,
      updateChannel,
      refreshOfficialChannel,
      setOfficialCloudOwnerResolver,
      setPersonalRuntimeAuthorizer,
      setPersonalRuntimeReleaser,
    },
    profile: { getUserProfile, updateUserProfile },
    setOfficialModelAuthorizer(authorizer) {
      authorize = authorizer;
    },
    followModelList,
    updatePersonalStartupStatus: say,
    seedDefaultSkills,
    recordFailedApiRequest,
    holdWork: () => holdWork(context),
  });
}

/** Without the account no run gets a credential. */
export const authorizePersonalChannel: OfficialModelAuthorizer = async (...use) => {
  if (!authorize) throw new Error("个人账号尚未就绪，请重新登录");
  return authorize(...use);
};

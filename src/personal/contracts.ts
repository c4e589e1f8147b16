// What the account pages and this account say to each other, under the name by which the core knows it.
export {
  PERSONAL_CHANNEL,
  type PersonalFailure,
  type PersonalRequest,
  type PersonalResponse,
  type PersonalSuccess,
  personalRequestSchema,
} from "@velmora/shared/channels/personal.ts";

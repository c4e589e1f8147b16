// The types that the account pages and the account share.
export {
  PERSONAL_CHANNEL,
  type PersonalFailure,
  type PersonalRequest,
  type PersonalResponse,
  type PersonalSuccess,
  personalRequestSchema,
} from "@velmora/shared/channels/personal.ts";

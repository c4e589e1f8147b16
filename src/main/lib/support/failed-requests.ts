// Keeps the last failed requests to the personal service in memory, for issue reports.
import { redactReportText } from "./report-redaction.ts";

/** Has more members, which are kept as they are. */
interface FailedRequest {
  path: string;
  error: string;
}

const KEPT = 30;
const REPORTED = 10;
const ERROR_LENGTH = 4096;
const IGNORED_PATHS = ["/api/auth/", "/api/issue-reports"];

const failures: { scope: string; request: FailedRequest }[] = [];

/** `scope` is the data folder of the account that has sent the request. */
export function recordFailedApiRequest(scope: string, request: FailedRequest): void {
  if (IGNORED_PATHS.some((path) => request.path.startsWith(path))) return;
  const error = redactReportText(request.error).slice(0, ERROR_LENGTH);
  if (failures.push({ scope, request: { ...request, error } }) > KEPT) failures.shift();
}

export function getFailedApiRequests(scope: string): FailedRequest[] {
  const own = failures.filter((failure) => failure.scope === scope);
  return own.slice(-REPORTED).map(({ request }) => ({ ...request }));
}

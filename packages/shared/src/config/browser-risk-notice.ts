// The notice that a person confirms before the managed browser opens its first web page.
import type { AppSettings } from "../types/settings.ts";

export const BROWSER_RISK_DISCLAIMER_VERSION = 1;

export function hasAcknowledgedBrowserRiskDisclaimer(
  settings: Pick<AppSettings, "browserRiskDisclaimerVersion">,
): boolean {
  return (settings.browserRiskDisclaimerVersion ?? 0) >= BROWSER_RISK_DISCLAIMER_VERSION;
}

import { Provider } from "jotai";
import { type ReactNode, useEffect, useState } from "react";

/** When the core switches to the data of another account, all children are mounted again with a new store. */
export function DataScopeBoundary({ children }: { children: ReactNode }) {
  const [scope, setScope] = useState(0);
  useEffect(() => pageBridge.onAgentDataScopeChanged(() => setScope((current) => current + 1)), []);
  return <Provider key={scope}>{children}</Provider>;
}

import { useEffect, useEffectEvent } from "react";

/** Listens as long as the component is mounted. */
export function useWindowEvent(name: string, onEvent: (event: Event) => void): void {
  const listener = useEffectEvent(onEvent);
  useEffect(() => {
    window.addEventListener(name, listener);
    return () => window.removeEventListener(name, listener);
  }, [name]);
}

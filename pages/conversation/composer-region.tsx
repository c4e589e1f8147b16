import { Composer } from "./composer/composer.tsx";
import { RunControls } from "./controls/run-controls.tsx";

export function ComposerRegion({ sessionId }: { sessionId: string }) {
  return <Composer sessionId={sessionId} runControls={<RunControls sessionId={sessionId} />} />;
}

import { useAtom } from "jotai";
import { MessageCircleQuestionMark } from "lucide-react";
import { sideDrawerAtom } from "../state/navigation.ts";
import { Button } from "../ui/button.tsx";

/** The button that opens and closes the drawer next to the session. */
export function SideQuestionButton() {
  const [drawer, setDrawer] = useAtom(sideDrawerAtom);
  const isOpen = drawer === "questions";
  return (
    <Button
      variant="ghost"
      size="sm"
      aria-label="打开问答抽屉"
      aria-pressed={isOpen}
      onClick={() => setDrawer(isOpen ? null : "questions")}
      className="aria-pressed:bg-hover aria-pressed:text-ink"
    >
      <MessageCircleQuestionMark />
      随手问答
    </Button>
  );
}

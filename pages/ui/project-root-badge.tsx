import type { ProjectRootStatus } from "@velmora/shared/types/workspace.ts";
import { classNames } from "./class-names.ts";

export const PROJECT_ROOT_STATUS_TEXTS: Record<Exclude<ProjectRootStatus, "available">, string> = {
  missing: "本地项目根目录已不在原处",
  not_directory: "本地项目根路径不再是文件夹",
  unavailable: "本地项目根目录无法访问",
};

interface ProjectRootBadgeProps {
  projectRootPath?: string;
  /** Undefined until the core has checked the folder. */
  projectRootStatus?: ProjectRootStatus;
  className?: string;
}

/** The badge of a workspace that uses one of the person's own folders. It shows if the folder is missing. */
export function ProjectRootBadge({ projectRootPath, projectRootStatus, className }: ProjectRootBadgeProps) {
  if (!projectRootPath) return null;
  const problem =
    projectRootStatus && projectRootStatus !== "available" ? PROJECT_ROOT_STATUS_TEXTS[projectRootStatus] : null;
  return (
    <span
      title={problem ?? projectRootPath}
      className={classNames(
        "shrink-0 rounded px-1.5 text-[11px] leading-[18px]",
        problem ? "bg-danger/12 text-danger" : "bg-accent/10 text-accent",
        className,
      )}
    >
      {problem ? "根目录不可用" : "本地项目"}
    </span>
  );
}

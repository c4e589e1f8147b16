import { classNames } from "./class-names.ts";

interface UserAvatarProps {
  /** An emoji, or the URL of a picture. */
  avatar: string;
  size?: number;
  className?: string;
  onClick?: () => void;
}

export function UserAvatar({ avatar, size = 35, className, onClick }: UserAvatarProps) {
  const isPicture = avatar.startsWith("data:image") || avatar.startsWith("http");
  const shape = classNames(
    "inline-flex shrink-0 items-center justify-center overflow-hidden",
    isPicture ? "border border-ink/10" : "bg-ink/6",
    onClick && "cursor-pointer hover:opacity-80",
    className,
  );
  const style = { width: size, height: size, borderRadius: size * 0.2, fontSize: Math.round(size / 2), lineHeight: 1 };
  const content = isPicture ? <img src={avatar} alt="用户头像" className="size-full object-cover" /> : avatar;
  return onClick ? (
    <button type="button" className={shape} style={style} onClick={onClick}>
      {content}
    </button>
  ) : (
    <span className={shape} style={style}>
      {content}
    </span>
  );
}

const twoDigits = (value: number) => String(value).padStart(2, "0");

/** For example "03/07 09:05", with the year before it if it isn't the current one. */
export function formatMessageTime(time: number): string {
  const date = new Date(time);
  const day = `${twoDigits(date.getMonth() + 1)}/${twoDigits(date.getDate())}`;
  const clock = `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
  const isThisYear = date.getFullYear() === new Date().getFullYear();
  return `${isThisYear ? "" : `${date.getFullYear()}/`}${day} ${clock}`;
}

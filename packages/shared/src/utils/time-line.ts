// The line from which the model knows the time. It stands in front of a message, before all other context.

const TIME_FORMAT: Intl.DateTimeFormatOptions = {
  weekday: "long",
  month: "long",
  day: "numeric",
  year: "numeric",
  hour: "2-digit",
  minute: "2-digit",
  timeZoneName: "short",
};

export const timeLine = (now = new Date()): string => `**当前时间: ${now.toLocaleString("en-US", TIME_FORMAT)}**`;

/** The first line of this kind. */
const TIME_LINE = /^\*\*当前时间:.*\*\*$/m;

/** The text with the present time, if it was written earlier than it is sent. */
export const renewTime = (text: string): string => text.replace(TIME_LINE, () => timeLine());

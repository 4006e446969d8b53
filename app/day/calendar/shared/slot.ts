export interface Slot {
  start: Date;
  end: Date;
}
const usualMinutes = 30;

/** When a meeting is, by the local day and time that were typed; null without both. */
export function slotOf(day: string, time: string, minutes: number): Slot | null {
  const start = new Date(`${day}T${time}`);
  if (!day || !time || Number.isNaN(start.getTime())) return null;
  return { start, end: new Date(start.getTime() + (minutes || usualMinutes) * 60_000) };
}

const offered = {
  weekday: 'long',
  month: 'long',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
  timeZoneName: 'short',
} as const;

/** A time as a mail offers it: in the mail's language, whatever the user's own is, on this computer's clock with its zone. */
export const offeredTime = (start: string | number): string => new Date(start).toLocaleString('en-US', offered);

declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** Open houses were called off because the home left the market, or take place because it is back. */
    open_houses_followed: { ids: string[]; home: string; isOff: boolean };
  }
}

/** The day and the hours of an open house in words: "Saturday, January 2, 1:00 PM to 3:00 PM". */
export function openHouseWhen(date: string, start: string, end: string): string {
  const day = new Date(`${date}T12:00`).toLocaleDateString('en-US', { weekday: 'long', month: 'long', day: 'numeric' });
  return `${day}, ${clockWords(start)} to ${clockWords(end)}`;
}

export function clockWords(time: string): string {
  const [hour = 0, minute = 0] = time.split(':').map(Number);
  return `${hour % 12 || 12}:${String(minute).padStart(2, '0')} ${hour < 12 ? 'AM' : 'PM'}`;
}

/** What is wrong with the day and the hours; empty when nothing is. */
export function openHouseFault(date: string, start: string, end: string, today: string): string {
  if (!/^\d{4}-\d\d-\d\d$/.test(date)) return 'Pick a day.';
  if (date < today) return 'That day has passed.';
  return start && end > start ? '' : 'The end time has to be after the start.';
}

/** The zones that an event's time is given in. */
export const eventZones: readonly string[] = ['ET', 'CT', 'MT', 'PT', 'GMT', 'CET', 'UTC'];

/** `19:00` becomes `7:00 PM ET`; without a time there is no text, and null leaves the zone out. */
export function _evTimeCompose(time: string, zone?: string | null): string {
  const [, hours = '', minutes = ''] = /^(\d{1,2}):(\d\d)/.exec(time) ?? [];
  if (!hours) return '';
  const hour = Number(hours);
  const words = `${hour % 12 || 12}:${minutes} ${hour < 12 ? 'AM' : 'PM'}`;
  return zone === null ? words : `${words} ${zone || 'ET'}`;
}

/** The time of day and the zone in such a text; both empty when it can't be read. */
export function readEventTime(text: string): { time: string; zone: string } {
  const [, hours, minutes = '00', half = '', zone = ''] = /^\s*(\d{1,2})(?::(\d\d))?\s*([ap]m)?\s*([a-z]{1,4})?\s*$/i.exec(text) ?? [];
  if (hours === undefined) return { time: '', zone: '' };
  const hour = half ? (Number(hours) % 12) + (/^p/i.test(half) ? 12 : 0) : Number(hours);
  return { time: `${String(hour).padStart(2, '0')}:${minutes}`, zone: zone.toUpperCase() };
}

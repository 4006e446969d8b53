/** Minutes since midnight of an `HH:MM`; undefined for what is no time. */
export function minutesOf(time: unknown): number | undefined {
  const [, hour, minutes] = /^(\d\d?):(\d\d)$/.exec(String(time ?? '').trim()) ?? [];
  return hour && Number(hour) < 24 && Number(minutes) < 60 ? Number(hour) * 60 + Number(minutes) : undefined;
}

export function timeOf(minutes: number): string {
  return [Math.floor(minutes / 60), minutes % 60].map((part) => String(part).padStart(2, '0')).join(':');
}

/** `HH:MM` of a time as people write it, such as `11:00 AM`, `3pm` or `930`; empty when it begins with none. */
export function _lsAt(time: unknown): string {
  const [, hours, minutes = '0', half = ''] = /^(\d\d?)(?:[:.h]?(\d\d))?(?!\d)\s*(am?|pm?)?/i.exec(String(time ?? '').trim()) ?? [];
  if (!hours) return '';
  const [hour, isLate] = [Number(hours), half.toLowerCase().startsWith('p')];
  // Nobody shows a home at half past two in the night; a clock would write that "02:30".
  const isAfternoon = isLate || (!half && /^[1-6]$/.test(hours));
  const ofDay = isAfternoon && hour < 12 ? hour + 12 : half && !isLate && hour === 12 ? 0 : hour;
  return ofDay < 24 && Number(minutes) < 60 ? timeOf(ofDay * 60 + Number(minutes)) : '';
}

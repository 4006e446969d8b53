/** Minutes since midnight of an `HH:MM`; undefined for what is no time. */
export function minutesOf(time: unknown): number | undefined {
  const [, hour, minutes] = /^(\d\d?):(\d\d)$/.exec(String(time ?? '').trim()) ?? [];
  return hour && Number(hour) < 24 && Number(minutes) < 60 ? Number(hour) * 60 + Number(minutes) : undefined;
}

export function timeOf(minutes: number): string {
  return [Math.floor(minutes / 60), minutes % 60].map((part) => String(part).padStart(2, '0')).join(':');
}

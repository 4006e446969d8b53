/** What is known of a tracked mail's opens and clicks; times come as ISO text, in milliseconds or in seconds. */
export interface TrackedOpens {
  sentAt?: string | number | null;
  openCount?: number | null;
  firstOpenAt?: string | number | null;
  lastOpenAt?: string | number | null;
}

const _TRACK_IMMEDIATE_OPEN_MS = 8000;

/** Milliseconds, or NaN. */
export function _trackParseTs(time: unknown): number {
  const text = String(time ?? '').trim();
  if (!/^\d+(\.\d+)?$/.test(text)) return Date.parse(text);
  return Number(text) < 1e12 ? Number(text) * 1000 : Number(text);
}

/** Whether a mail was opened by a machine that fetches pictures ahead, and not by a person. */
export function _trackOpenSuspect(
  { openCount, sentAt, firstOpenAt, lastOpenAt }: TrackedOpens,
  windowMs: number = _TRACK_IMMEDIATE_OPEN_MS,
): boolean {
  const gap = _trackParseTs(lastOpenAt || firstOpenAt) - _trackParseTs(sentAt);
  return Number(openCount) > 0 && gap > 0 && gap < windowMs;
}

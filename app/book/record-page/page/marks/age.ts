import { counted } from '#core/shared/counted.ts';

const minute = 60_000;
const hour = 60 * minute;
const day = 24 * hour;

/** How long ago something happened, in its largest unit; empty for what is no time. */
export function _coAgoLabel(ts: unknown): string {
  const at = ts ? new Date(ts as string | number).getTime() : NaN;
  if (Number.isNaN(at)) return '';
  const age = Math.max(0, Date.now() - at);
  if (age < 2 * minute) return 'just now';
  if (age < hour) return `${Math.floor(age / minute)} min ago`;
  if (age < day) return `${counted(Math.floor(age / hour), 'hour')} ago`;
  const days = Math.floor(age / day);
  if (days < 30) return `${counted(days, 'day')} ago`;
  return days < 360 ? `${counted(Math.floor(days / 30), 'month')} ago` : `${counted(Math.max(1, Math.floor(days / 365)), 'year')} ago`;
}

/** The same for a lead, whose months begin after 31 days and make years of twelve. */
export function leadAge(time: unknown): string {
  const days = Math.floor((Date.now() - new Date(time as string).getTime()) / day);
  if (!time || !(days >= 30)) return _coAgoLabel(time);
  const months = Math.floor(days / 30);
  if (days < 31) return `${counted(days, 'day')} ago`;
  return months < 12 ? `${counted(months, 'month')} ago` : `${counted(Math.floor(months / 12), 'year')} ago`;
}

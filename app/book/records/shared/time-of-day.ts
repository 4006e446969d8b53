import { localFormat } from './local-format.ts';

const form = localFormat(undefined, { hour: 'numeric', minute: '2-digit' });

/** A time of day as the user's own clock tells it, `1:30 PM` or `13:30`. */
export function _clock(at: Date | number): string {
  return form.format(at);
}

/** An hour that is kept by itself, as `13:30`, the way the app tells every other; any other text as it is. */
export function clockText(text: string): string {
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(text) ? _clock(new Date(`2000-01-01T${text}`)) : text;
}

// Made once: a list has hundreds of times, and each new format costs more than its row. A format keeps the time zone in
// which it was made, also after a journey, so it is only given what the clock shows.
const form = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit', timeZone: 'UTC' });

/** A time of day as the user's own clock tells it, `1:30 PM` or `13:30`. */
export function _clock(at: Date | number): string {
  const time = new Date(at);
  return form.format(Date.UTC(2000, 0, 1, time.getHours(), time.getMinutes()));
}

/** An hour that is kept by itself, as `13:30`, the way the app tells every other; any other text as it is. */
export function clockText(text: string): string {
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(text) ? _clock(new Date(`2000-01-01T${text}`)) : text;
}

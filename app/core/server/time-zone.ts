import type { App } from './app.ts';

const minute = 60_000;
const zoneHere = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

/**
 * The app stays open on a journey, but Node keeps the time zone in which it was started: its days would go on to begin and end
 * as at home. It looks at the computer again when somebody touches this variable, also one that is not set.
 */
export function followTimeZone(app: Pick<App, 'every' | 'log'>): void {
  let known = zoneHere();
  app.every('the time zone', minute, () => {
    if (!process.env['TZ']) delete process.env['TZ'];
    const here = zoneHere();
    if (here !== known) app.log(`[server] the clock is that of ${here} now`);
    known = here;
  });
}

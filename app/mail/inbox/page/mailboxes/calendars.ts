/** Connecting the user's calendars in Settings: by Google's consent page, or by the address of a feed. */
import { ask } from '#core/page/ask.ts';
import { say, show, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field } from '#core/page/kit.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import type { ConfigChange } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import { _zvTodayLocal, inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { busyTimes, type BusyEvent } from '#day/calendar/shared/activity-routes.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { disconnectAccount, googleAuthUrl, googleStatus } from '#mail/mailbox/shared/sign-ins.ts';

function connectedAs(email: string): void {
  say('googleConnStatus', `✓ Connected as ${email || 'Google'}`, 'ok');
  show('googleDisconnect', true);
}

const lostId = 'googleLost';
/** The connection whose end the user has read of. */
const readOf = 'zvGoogleLostRead';
let isToldLost = false;

/** Only the calendar and the settings would show that meetings come and go no more. */
export async function followGoogle(): Promise<void> {
  if (on._zvWinFrame || on._zvSplitFrame) return;
  const status = await ask(googleStatus, {});
  if (!('connected' in status)) return;
  const { lost, connectedAt = '' } = status;
  const isNews = lost === true && localStorage.getItem(readOf) !== connectedAt;
  if (isNews === isToldLost) return;
  isToldLost = isNews;
  if (!isToldLost) return dismissToast(lostId);
  const toSettings = call('_handleCmdNavigation', { page: 'config', tab: 'integrations', sub: 'calendar' });
  const title = 'Google ended the connection to your calendar';
  const msg = 'Until you connect it again, no meetings come in, and guests don’t hear what you change.';
  const onDismiss = (): void => localStorage.setItem(readOf, connectedAt);
  showToast({
    id: lostId,
    kind: 'error',
    title,
    msg,
    persistent: true,
    onDismiss,
    actionLabel: 'Calendar settings',
    onclickJs: toSettings,
  });
}

export async function _googleDisconnect(): Promise<void> {
  const answer = await ask(disconnectAccount, { account: 'google' });
  if (!answer.ok) return say('googleConnStatus', answer.error, 'late');
  show('googleDisconnect', false);
  say('googleConnStatus', 'Disconnected. What was read of the calendar stays.');
}

export async function _calSettingsOpen(place: HTMLElement): Promise<void> {
  const [config, status] = await Promise.all([ask(readConfig, {}), ask(googleStatus, {})]);
  if ('error' in config) throw new Error(String(config.error));
  const line = (id: string): Html => html`<p id="${id}" class="says" role="status"></p>`;
  const body = html`${field({ label: 'Google client', value: config.googleClientId, more: { id: 'cfgGoogleClientId', placeholder: 'The client ID of your Google project' } })}
    ${field({ label: 'Its secret', type: 'password', value: config.googleClientSecret, more: { id: 'cfgGoogleClientSecret' } })}
    ${field({ label: 'Google feed', type: 'url', value: config.calIcsGoogle, more: { id: 'cfgCalIcsGoogle', placeholder: 'Its secret address in iCal format' } })}
    ${field({ label: 'Outlook feed', type: 'url', value: config.calIcsOutlook, more: { id: 'cfgCalIcsOutlook', placeholder: 'The ICS link of the published calendar' } })}
    <div class="acts">
      ${button({ label: 'Save sync settings', kind: 'primary', press: call('saveCalendarSettings') })}
      ${button({ label: 'Connect Google', press: call('_googleConnect') })}${button({ label: 'Disconnect', press: call('_googleDisconnect'), more: { id: 'googleDisconnect', hidden: true } })}${button({ label: 'Test the feeds', press: call('_calFeedTest') })}
    </div>
    ${['cfgCalStatus', 'googleConnStatus', 'calFeedStatus'].map(line)}`;
  place.innerHTML = card({ title: 'Calendars', body }).text;
  void on._cfgShown('cfgCalStatus', given());
  if ('connected' in status && status.connected) connectedAs(status.email);
  else if ('lost' in status && status.lost) {
    say('googleConnStatus', 'Google ended this connection. Press Connect Google to renew it.', 'late');
    // Whoever ended it on purpose wants to hear no more of it.
    show('googleDisconnect', true);
  }
  void on._zvSsoIntegrations(config);
}

const given = (): ConfigChange => ({
  googleClientId: typed('cfgGoogleClientId'),
  googleClientSecret: typed('cfgGoogleClientSecret') || null,
  calIcsGoogle: typed('cfgCalIcsGoogle') || null,
  calIcsOutlook: typed('cfgCalIcsOutlook') || null,
});

export async function saveCalendarSettings(): Promise<boolean> {
  say('cfgCalStatus', 'Saving...');
  return on._cfgSave(given(), 'cfgCalStatus');
}

const mostLooks = 61;

/** The client is stored first: Google calls back with a code that only it can redeem. */
export async function _googleConnect(): Promise<void> {
  if (document.getElementById('cfgGoogleClientId') && !(await saveCalendarSettings())) return;
  // Who signs in once more, to another account, is connected all the while.
  const [answer, before] = await Promise.all([ask(googleAuthUrl, {}), ask(googleStatus, {})]);
  if (!answer.ok) return say('googleConnStatus', `✗ ${answer.error || 'no auth url'}`, 'late');
  const was = 'connected' in before && before.connected ? before : undefined;
  open(answer.url, '_blank', 'noopener');
  say('googleConnStatus', 'Complete the Google consent in the new tab, then come back…');
  for (let look = 0; look < mostLooks; look++) {
    await new Promise((next) => setTimeout(next, 2000));
    const status = await ask(googleStatus, {});
    if ('connected' in status && status.connected && (!was || was.connectedAt !== status.connectedAt)) return connectedAs(status.email);
  }
  if (was) connectedAs(was.email);
}

/** `05-04 14:00` by this computer's clock; a whole day has no time. */
function whenText({ start, allDay }: BusyEvent): string {
  if (!start.includes('T')) return start.slice(5);
  const at = new Date(start);
  return localDay(at).slice(5) + (allDay ? '' : ` ${at.toTimeString().slice(0, 5)}`);
}

function feedReport({
  events,
  errors = [],
  skippedRecurrences,
}: {
  events: BusyEvent[];
  errors?: string[];
  skippedRecurrences?: number;
}): string {
  const next = events.filter(({ start }) => Date.parse(start) > Date.now()).slice(0, 3);
  return [
    `✓ ${counted(events.length, 'event')} in the next 7 days`,
    next.length > 0 && ` — next: ${next.map((event) => `${event.summary} (${whenText(event)})`).join(' · ')}`,
    errors.length > 0 && ` · ⚠ ${errors.join('; ')}`,
    skippedRecurrences && ` · ${skippedRecurrences} complex recurrence(s) not expanded`,
  ]
    .filter(Boolean)
    .join('');
}

export async function _calFeedTest(): Promise<void> {
  if (!document.getElementById('calFeedStatus')) return;
  say('calFeedStatus', 'Fetching your calendars…');
  const to = localDay(new Date(inDays(7)));
  const answer = await ask(busyTimes, { from: _zvTodayLocal(), to });
  if (!answer.ok) return say('calFeedStatus', `✗ ${answer.error || 'failed'}`, 'late');
  if (!answer.configured) return say('calFeedStatus', 'No feed URLs saved yet — paste one above and Save sync settings first.', 'soon');
  const { events, errors = [] } = answer;
  // Nothing came of any feed, so nothing is well.
  if (!events.length && errors.length) return say('calFeedStatus', `✗ ${errors.join('; ')}`, 'late');
  say('calFeedStatus', feedReport(answer), 'ok');
}

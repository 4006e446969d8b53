import { ask } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, checked, element, event, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, checkbox, chip, field, iconButton, openDialog, row, sectionHead, select, toggle } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { addressList, colleagues, digestAudience, hourOf, plainAddress, type Colleague, type Recipient } from '../shared/digest.ts';

interface DigestState {
  /** Who is on the list beside the user; whom the zones' teams bring in, and who of those is turned off. */
  emails: string[];
  auto: string[];
  off: string[];
  hour: number | string;
  enabled: boolean;
  me: string;
  sugg: Colleague[];
  aud: Record<string, Recipient>;
  scope: string;
  activeZones: number | null;
}

export const _zdState: DigestState = {
  emails: [],
  auto: [],
  off: [],
  hour: 7,
  enabled: false,
  me: '',
  sugg: [],
  aud: {},
  scope: 'assigned',
  activeZones: null,
};
const mostSuggested = 8;
const hours = Array.from({ length: 24 }, (_, hour) => ({ value: String(hour), label: `${hour}:00` }));
const addressBox = (): HTMLInputElement | null => document.querySelector('#zdEmail');
const fromTeams = (): string[] => _zdState.auto.filter((email) => !_zdState.emails.includes(email));

function personRow(email: string, actions: Html = html``): Html {
  const { me, sugg, aud, activeZones } = _zdState;
  const name = email === me ? `${email} (you)` : (sugg.find((one) => one.email === email)?.name ?? email);
  const zones = aud[email]?.zones ?? [];
  const gets = zones.length ? `${counted(zones.length, 'zone')}: ${zones.join(', ')}` : 'On no zone yet, so no digest';
  return row({ title: name, detail: activeZones === null ? 'Gets the zones that they are on' : gets, mark: avatar({ name }), actions });
}

function boxHtml(): Html {
  const { emails, off, hour, enabled, me, sugg, scope } = _zdState;
  const remove = (email: string): Html =>
    iconButton({ label: `Remove ${email}`, icon: 'close', small: true, press: call('_zdRemove', email) });
  const turn = (email: string): Html =>
    checkbox({ label: 'Gets it', checked: !off.includes(email), change: call('_zdTurn', email, checked) });
  const suggested = sugg.filter(({ email }) => !emails.includes(email)).slice(0, mostSuggested);
  const more = { id: 'zdEmail', placeholder: 'An email address', list: 'zdKnown', onkeydown: call('_zdKey', event) };
  return html`${toggle({ label: 'Send the daily digest', checked: enabled, change: call('_zdSet', 'enabled', checked) })}
    ${select({ label: 'At', value: hourOf(hour), choices: hours, change: call('_zdSet', 'hour', value) })}
    <p class="hint">Sent on days when something happened, about ${scope === 'all' ? 'your zones and those shared with you' : 'your own zones'}.
      Each person gets only the zones that they are on.</p>
    ${sectionHead({ title: 'Recipients' })}${me && personRow(me)}${emails.map((email) => personRow(email, remove(email)))}
    ${field({ label: 'Add', value: addressBox()?.value, more, end: button({ label: 'Add', small: true, press: call('_zdAdd') }) })}
    <datalist id="zdKnown">${sugg.map(({ email, name }) => html`<option value="${email}">${name}</option>`)}</datalist>
    <div class="note-chips">${suggested.map(({ email, name }) => chip({ label: name, icon: 'plus', press: call('_zdAdd', email) }))}</div>
    ${fromTeams().length > 0 && sectionHead({ title: 'From zone teams' })}${fromTeams().map((email) => personRow(email, turn(email)))}`;
}

export function _zdRender(): void {
  const box = document.getElementById('zdBox');
  if (!box) return;
  const focusAgain = rememberFocus();
  box.innerHTML = boxHtml().text;
  focusAgain(box);
}

export async function _saDigestOpen(): Promise<void> {
  const [config, known, audience] = await Promise.all([ask(readConfig, {}), ask(colleagues, {}), ask(digestAudience, {})]);
  // A save would write an empty list over the one that could not be read.
  if ('error' in config) return void on.showToast({ kind: 'error', title: 'Could not open the digest', msg: config.error });
  const me = plainAddress(config.userEmail);
  const recipients = audience.ok ? audience.recipients : [];
  Object.assign(_zdState, {
    me,
    emails: addressList(config.zoneDigestEmails).filter((email) => email !== me),
    off: addressList(config.zoneDigestOff),
    hour: hourOf(config.zoneDigestHour),
    enabled: Boolean(config.zoneDigestEnabled),
    sugg: known.ok ? known.people : [],
    aud: Object.fromEntries(recipients.map((one) => [one.email, one])),
    auto: recipients.filter(({ auto }) => auto).map(({ email }) => email),
    scope: audience.ok ? audience.scope : (config.zoneDigestScope ?? 'assigned'),
    activeZones: audience.ok ? audience.activeZones : null,
  } satisfies DigestState);
  const actions = [
    button({ label: 'Cancel', press: call('_dialogClose', element) }),
    button({ label: 'Save', kind: 'primary', press: call('_zdSave', element) }),
  ];
  const dialog = openDialog({ title: 'Zones daily digest', width: 520, body: html`<div id="zdBox">${boxHtml()}</div>`, actions });
  const choices = (): string => {
    const { emails, off, hour, enabled } = _zdState;
    return JSON.stringify([emails, off, String(hour), enabled, addressBox()?.value.trim()]);
  };
  void on._cfgShown('zoneDigest', given());
  const before = choices();
  keepsTyped(dialog, () => choices() !== before);
}

export function _zdSet(key: 'enabled' | 'hour', to: boolean | string): void {
  Object.assign(_zdState, { [key]: to });
}

/** Adds a suggestion, or what is typed; false where that is no address. */
export function _zdAdd(suggested?: string): boolean {
  const box = addressBox();
  const typed = suggested ?? box?.value.trim() ?? '';
  const added = addressList(typed);
  if (typed && !added.length) {
    on.showToast({ kind: 'error', title: 'That does not look like an email' });
    return false;
  }
  _zdState.emails = [...new Set([..._zdState.emails, ...added])].filter((email) => email !== _zdState.me);
  if (box && !suggested) box.value = '';
  _zdRender();
  return true;
}

export function _zdKey(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  _zdAdd();
}

export function _zdRemove(email: string): void {
  _zdState.emails = _zdState.emails.filter((one) => one !== email);
  _zdRender();
}

export function _zdTurn(email: string, isOn: boolean): void {
  _zdState.off = [..._zdState.off.filter((one) => one !== email), ...(isOn ? [] : [email])];
}

const given = () => ({
  zoneDigestEmails: _zdState.emails.join(', '),
  zoneDigestHour: hourOf(_zdState.hour),
  zoneDigestEnabled: _zdState.enabled,
  zoneDigestOff: _zdState.off.join(', '),
});

export async function _zdSave(pressed: HTMLButtonElement): Promise<void> {
  if (!_zdAdd()) return;
  const { emails, off, enabled } = _zdState;
  const hour = hourOf(_zdState.hour);
  Object.assign(pressed, { disabled: true, textContent: 'Saving...' });
  const answer = await on._cfgStore('zoneDigest', given());
  Object.assign(pressed, { disabled: false, textContent: 'Save' });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not save', msg: answer.error });
  const teams = fromTeams().filter((email) => !off.includes(email)).length;
  const sends = `Sends at ${hour}:00 on active days to you + ${counted(emails.length, 'recipient')}${teams ? ` + ${teams} from zone teams` : ''}.`;
  pressed.closest('dialog')?.close();
  on.showToast({ kind: 'success', title: 'Daily digest saved', msg: enabled ? sends : 'The digest is turned off.' });
}

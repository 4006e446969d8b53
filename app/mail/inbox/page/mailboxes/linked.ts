/** The further mailboxes that are linked in Settings, each with an app password. */
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, empty, field, row, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import type { ExtraInbox } from '#mail/mailbox/shared/config.ts';
import { connectedMailboxes } from '#mail/mailbox/shared/mailbox-side.ts';
import { byId } from '../lists/frame.ts';
import { inbox } from '../state.ts';
import { fetchMail } from './new-mail.ts';

const refuse = (title: string, msg?: string): void => void showToast({ kind: 'error', title, msg });
const notSaved = 'The inboxes were not saved';

export async function _extraInboxOpen(place: HTMLElement): Promise<void> {
  const body = html`<div id="extraInboxList"></div>
    ${field({ label: 'Label', more: { id: 'exInLabel', placeholder: 'Optional' } })}
    ${field({ label: 'Gmail address', type: 'email', more: { id: 'exInEmail' } })}
    ${field({ label: 'Its password', type: 'password', more: { id: 'exInPass', placeholder: 'An app password' } })}
    <div class="acts">${button({ label: 'Link inbox', kind: 'line', press: call('_extraInboxAdd') })}</div>`;
  place.innerHTML = card({ title: 'Additional inboxes', body }).text;
  await _extraInboxPaint();
}

/** The configuration as it is now, or the sentence of a failure: a list is never written on top of one that could not be read. */
async function readNow(): Promise<Config | string> {
  const config = await ask(readConfig, {});
  if ('error' in config) return String(config.error);
  inbox._extraInboxes = config.extraInboxes ?? [];
  return config;
}

export async function _extraInboxPaint(): Promise<void> {
  const list = byId('extraInboxList');
  if (!list) return;
  const config = await readNow();
  if (typeof config === 'string')
    return void (list.innerHTML = empty({ text: config, action: tryAgain(call('_extraInboxPaint')), alert: true }).text);
  const primary = (config.gmailEmail || config.outlookAccount)?.trim();
  const managed = html`<span class="muted sm" title="Your main connected account, managed in the section above">managed above</span>`;
  const title = 'Unlink (already-synced mail stays)';
  const rows = (config.extraInboxes ?? []).map(({ label, email }, at) => {
    const unlink = button({ label: '✕', small: true, press: call('_extraInboxRemove', at, email), more: { title, 'aria-label': title } });
    const trouble = config.mailTrouble?.[email.trim().toLowerCase()];
    return html`${row({ title: label || email, detail: email, actions: unlink })}${trouble && html`<p class="late">It can’t be read: ${trouble}</p>`}`;
  });
  const none = empty({ text: 'No additional inboxes linked yet — add one below to sync and send from a second account.' });
  list.innerHTML = html`${primary && row({ title: 'Primary', detail: primary, actions: managed })}${rows.length ? rows : none}`.text;
}

/** Stores the whole list; the server keeps each password that comes back masked. */
export async function _extraInboxSave(extraInboxes: ExtraInbox[]): Promise<boolean> {
  const answer = await ask(writeConfig, { extraInboxes });
  if (answer.ok) await _extraInboxPaint();
  else refuse(notSaved, answer.error);
  return answer.ok;
}

export async function _extraInboxAdd(): Promise<void> {
  const inputs = ['exInLabel', 'exInEmail', 'exInPass'].map((id) => byId<HTMLInputElement>(id));
  const [label = '', typed = '', appPassword = ''] = inputs.map((input) => input?.value);
  const email = typed.trim().toLowerCase();
  if (!email || !appPassword) return refuse('Email and app password required');
  if (!isFullAddress(email)) return refuse(`“${email}” is no email address`);
  const config = await readNow();
  if (typeof config === 'string') return refuse(notSaved, config);
  const linked = config.extraInboxes ?? [];
  if (connectedMailboxes(config).includes(email)) return refuse('That inbox is already linked');
  if (!(await _extraInboxSave([...linked, { id: `inb_${Date.now()}`, label: label.trim(), email, appPassword, provider: 'gmail' }])))
    return;
  for (const input of inputs) if (input) input.value = '';
  showToast({ kind: 'success', title: 'Inbox linked', msg: 'It joins the next sync.' });
}

/** The row names its address: another window may have changed the list behind it. */
export async function _extraInboxRemove(index: number, email: string | undefined = inbox._extraInboxes?.[index]?.email): Promise<void> {
  const lines = ['Mail that was read stays; new mail stops.', 'To link it again you need an app password for it.'];
  if (!(await showConfirm(`Unlink ${email || 'this inbox'}?`, lines, 'Unlink'))) return;
  const config = await readNow();
  if (typeof config === 'string') return refuse(notSaved, config);
  if (!(await _extraInboxSave((config.extraInboxes ?? []).filter((one) => one.email !== email)))) return;
  // What was said of it, such as a password that is refused, is taken back.
  void fetchMail();
  showToast({ kind: 'success', title: `Unlinked ${email || 'inbox'}`, msg: 'Already-synced mail stays; new mail stops.' });
}

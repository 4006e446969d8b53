import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { field, select, toggle } from '#core/page/kit/field.ts';
import { tellMarked } from '#core/page/kit/marked-option.ts';
import { onMac } from '#core/page/on-mac.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import type { Refused } from '#core/shared/route.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import {
  chatPeople,
  chatThread,
  notifyRecipient,
  startDirect,
  textServices,
  type Addressee,
  type RecipientTexting,
} from '../../shared/conversations.ts';

const control = (id: string): HTMLInputElement | null => document.querySelector(`#${id}`);
const typed = (id: string): string => control(id)?.value.trim() ?? '';
const close = (id: string): void => document.querySelector<HTMLDialogElement>(`#${id}`)?.close();

// A new message

const choices = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('#zvChatNewDmList [role=option]')];

function personRow({ name, email, company }: Addressee, at: number): Html {
  return html`<button type="button" class="mention-item" role="option" tabindex="-1" aria-selected="${String(at === 0)}" data-email="${email}" data-name="${name}"
    onpointermove="${call('_zvChatDmSelect', element)}" onclick="${call('_zvChatDmPick', element)}">
    <span class="cut">${name || email}</span><span class="cut muted sm">${email}${company && ` · ${company}`}</span>
  </button>`;
}

function showPeople(found: { ok: true; people: Addressee[] } | Refused, query: string): void {
  const list = document.getElementById('zvChatNewDmList');
  const none = query.trim().length < 2 ? 'Type a name…' : 'No teammate or contact with an email matches.';
  const rows = found.ok ? found.people.map(personRow) : [];
  if (list) list.innerHTML = html`${rows.length ? rows : html`<p class="muted">${found.ok ? none : found.error}</p>`}`.text;
  tellMarked(list?.closest('dialog')?.querySelector('input') ?? null, list);
}
const peopleSearch = typedSearch(100, (q) => ask(chatPeople, { q }), showPeople);

export function _zvChatDmFind(query: string): void {
  peopleSearch.search(query);
}

export function _zvChatNewDm(): void {
  const more = { placeholder: 'A name, an address or a company', autofocus: true, onkeydown: call('_zvChatDmKey', event) };
  openDialog({
    id: 'zvChatNewDm',
    title: 'New message',
    width: 400,
    body: html`${field({ label: 'To', bare: true, input: call('_zvChatDmFind', value), more })}<div id="zvChatNewDmList" role="listbox" aria-label="People"></div>`,
    closed: peopleSearch.cancel,
  });
  _zvChatDmFind('');
}

export function _zvChatDmSelect(chosen: HTMLElement): void {
  for (const one of choices()) one.ariaSelected = String(one === chosen);
  chosen.scrollIntoView({ block: 'nearest' });
  tellMarked(document.activeElement, document.getElementById('zvChatNewDmList'));
}

export function _zvChatDmPick({ dataset: { email = '', name = '' } }: HTMLElement): Promise<void> {
  return on._zvChatDmGo(email, name);
}

export function _zvChatDmKey(press: KeyboardEvent): void {
  const all = choices();
  const now = Math.max(
    0,
    all.findIndex(({ ariaSelected }) => ariaSelected === 'true'),
  );
  const step = { ArrowDown: 1, ArrowUp: -1, Enter: 0, Tab: 0 }[press.key];
  if (step === 0 && !peopleSearch.answers((press.target as HTMLInputElement).value)) return press.preventDefault();
  const row = step === undefined ? undefined : all.at((now + step) % all.length);
  if (row || press.key === 'Enter') press.preventDefault();
  if (row) void (step ? _zvChatDmSelect(row) : _zvChatDmPick(row));
}

export async function _zvChatDmGo(email: string, name: string): Promise<void> {
  const started = await ask(startDirect, { email, name });
  if (!started.ok)
    return void showToast({ kind: 'error', title: 'Could not start the chat', msg: started.error || 'could not start the chat' });
  close('zvChatNewDm');
  const msg = 'They get a connect request in their zovira — your messages are waiting when they accept.';
  if (started.invited) showToast({ kind: 'success', title: `Invite sent to ${name || email}`, msg });
  await on._zvChatOpenThread(started.roomId);
}

// Texting the other side, and the user's own reminders

function openSettings(id: string, title: string, body: Html[], save: Call): void {
  const actions = [
    button({ label: 'Cancel', press: call('_dialogClose', element) }),
    button({ label: 'Save', kind: 'primary', press: save }),
  ];
  keepsTyped(openDialog({ id, title, width: 420, body, actions }));
}

function tellFailure(title: string, { error }: Pick<Refused, 'error'>): void {
  showToast({ kind: 'error', title, msg: error || 'save failed' });
}

const serviceLabels = { auto: 'Whichever works', imessage: 'iMessage', sms: 'SMS', rcs: 'RCS' };

export async function _zvChatRecipOpen(): Promise<void> {
  const roomId = on._zvChatThread?.roomId;
  if (!roomId) return;
  const thread = await ask(chatThread, { roomId });
  if (!thread.ok) return tellFailure('Could not read the conversation', thread);
  const { enabled = false, phone, service } = thread.recipient ?? {};
  const services = textServices.map((one) => ({ value: one, label: serviceLabels[one] }));
  const body = [
    toggle({ label: 'Also text each message to their phone', checked: enabled, more: { id: 'zvChatRecipOn' } }),
    field({ label: 'Their phone', type: 'tel', value: phone, more: { id: 'zvChatRecipPh' } }),
    select({ label: 'Send as', value: service, choices: services, more: { id: 'zvChatRecipSvc' } }),
  ];
  openSettings('zvChatRecip', `Text ${thread.title} too`, body, call('_zvChatRecipSave'));
  shownTexting = texting();
}

let shownTexting: RecipientTexting | undefined;
const texting = (): RecipientTexting => ({
  enabled: control('zvChatRecipOn')?.checked === true,
  phone: typed('zvChatRecipPh'),
  service: textServices.find((one) => one === typed('zvChatRecipSvc')) ?? 'auto',
});

export async function _zvChatRecipSave(): Promise<void> {
  const roomId = on._zvChatThread?.roomId;
  if (!roomId) return;
  const saved = await ask(notifyRecipient, { roomId, ...changedSince(shownTexting, texting()) });
  if (!saved.ok) return tellFailure('Could not save', saved);
  const { enabled, phone } = saved.recipient;
  showToast({ kind: 'success', title: enabled ? `Will text ${phone} when you message` : 'Recipient texting off' });
  close('zvChatRecip');
}

export async function _zvChatNotifyOpen(): Promise<void> {
  const config = await ask(readConfig, {});
  if ('error' in config) return tellFailure('Could not read the settings', config);
  const body = [
    html`<p class="muted">When a message stays unread for five minutes:</p>`,
    toggle({ label: 'Remind me by email', checked: config.chatNotifyEmail === true, more: { id: 'zvChatNtfEm' } }),
  ];
  // Texts go through Messages, which other computers don't have.
  if (onMac)
    body.push(
      field({ label: 'iMessage to', type: 'tel', value: config.chatNotifyPhone, more: { id: 'zvChatNtfPh' } }),
      field({
        label: 'From account',
        value: config.chatNotifyAccount,
        more: { id: 'zvChatNtfAcct', placeholder: 'The first iMessage account' },
      }),
    );
  openSettings('zvChatNtf', 'Chat reminders', body, call('_zvChatNotifySave'));
  void on._cfgShown('zvChatNtf', reminders());
}

const reminders = () => ({
  chatNotifyEmail: control('zvChatNtfEm')?.checked === true,
  chatNotifyPhone: typed('zvChatNtfPh'),
  chatNotifyAccount: typed('zvChatNtfAcct'),
});

export async function _zvChatNotifySave(): Promise<void> {
  const given = reminders();
  const { chatNotifyEmail: byMail, chatNotifyPhone: phone } = given;
  const saved = await on._cfgStore('zvChatNtf', given);
  if (!saved.ok) return tellFailure('Could not save', saved);
  const ways = [byMail && 'Email on', phone && `iMessage to ${phone}`].filter(Boolean);
  showToast({ kind: 'success', title: 'Reminders saved', msg: ways.join(', ') || 'Reminders off' });
  close('zvChatNtf');
}

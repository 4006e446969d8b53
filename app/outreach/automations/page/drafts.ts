/** The review of what the AI drafted, and the switch that has it draft answers to one contact. */
import { ask, noServer } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, figure, pageHead, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { rewrite, wasTouched } from '#core/page/rewrite.ts';
import { takeOff } from '#core/page/take-off.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { discardDraft, sendDraft } from '#day/briefs/shared/send-draft.ts';
import { autoDrafts, type WaitingDraft } from '#mail/composer/shared/routes.ts';
import { trackingMint } from '#outreach/tracking/shared/tracking.ts';
import { discardDrafts, discardOwnDraft, editDraft, handOffDraft, switchAutoRespond } from '../shared/routes.ts';
import { fill } from './signals.ts';

let _autoDrafts: WaitingDraft[] = [];
const _adSel = new Set<string>();
/** What the user typed and has not sent, by draft; it outlasts every redraw. */
const typed = new Map<string, string>();
const sending = new Set<string>();

const failed = (title: string, msg: string): void => void showToast({ kind: 'error', title, msg });

export function _adOpen(place: HTMLElement): Promise<void> {
  const discard = button({
    label: 'Discard the ticked',
    icon: 'trash',
    kind: 'line',
    press: call('_adBulkDiscard'),
    disabled: true,
    more: { id: 'autoDraftDiscard' },
  });
  const title = html`AI drafts <span id="autoDraftCount" class="num muted"></span>`;
  if (!place.querySelector('#autoDraftList'))
    place.innerHTML = html`${pageHead({ title, actions: discard })}<div id="autoDraftList"></div>`.text;
  return loadAutoDrafts();
}

export async function loadAutoDrafts({ quietly = false }: { quietly?: boolean } = {}): Promise<void> {
  if (!quietly && !document.getElementById('autoDraftList')?.childElementCount) fill('autoDraftList', empty({ text: 'Loading…' }));
  const answer = await ask(autoDrafts, { mode: on._zvUiMode() });
  if (!answer.ok) return fill('autoDraftList', empty({ text: answer.error, action: tryAgain(call('loadAutoDrafts')), alert: true }));
  _autoDrafts = answer.drafts.filter(({ status, kind }) => !['sent', 'discarded', 'scheduled'].includes(status) && kind !== 'user_draft');
  renderAutoDrafts();
}

function draftHtml({ id, to, subject, body, updatedAt }: WaitingDraft): Html {
  const tick = {
    type: 'checkbox',
    class: 'chk',
    'aria-label': `Tick the draft to ${to}`,
    checked: _adSel.has(id),
    onchange: call('_adTick', id, checked),
  };
  const editor = { id: `draftBody-${id}`, 'aria-label': `Text of the draft to ${to}`, oninput: call('_adTyped', id, value) };
  return html`<section class="card auto-draft">
    <header><input${attributes(tick)} /><h2 class="cut">${subject || '(no subject)'}</h2><span class="muted cut grow">to ${to}</span>${figure(nearDay(updatedAt), 'muted')}
      ${button({ label: 'Discard', small: true, press: call('discardAutoDraft', id) })}
      ${button({ label: 'Send', icon: 'send', small: true, kind: 'line', disabled: sending.has(id), press: call('approveAutoDraft', id) })}
    </header>
    <textarea${attributes(editor)}>${typed.get(id) ?? body}</textarea>
  </section>`;
}

function showTicks(): void {
  document.getElementById('autoDraftDiscard')?.toggleAttribute('disabled', !_adSel.size);
}

export function renderAutoDrafts(): void {
  for (const id of _adSel) if (!_autoDrafts.some((draft) => draft.id === id)) _adSel.delete(id);
  const rules = button({ label: 'Open the rules', small: true, press: call('_zvOpenAutomations') });
  const none = empty({ text: 'No drafts wait for you. A rule with “Draft a follow-up” puts them here.', action: rules });
  const [list, count] = [document.getElementById('autoDraftList'), document.getElementById('autoDraftCount')];
  if (list) rewrite(list, _autoDrafts.length ? html`${_autoDrafts.map(draftHtml)}` : none);
  if (count) rewrite(count, html`${_autoDrafts.length || ''}`);
  showTicks();
}

export function _adTyped(id: string, text: string): void {
  typed.set(id, text);
  wasTouched(document.getElementById('autoDraftList'));
}

export function _adTick(id: string, isTicked: boolean): void {
  if (isTicked) _adSel.add(id);
  else _adSel.delete(id);
  wasTouched(document.getElementById('autoDraftList'));
  showTicks();
}

function drop(id: string): void {
  typed.delete(id);
  _autoDrafts = _autoDrafts.filter((draft) => draft.id !== id);
}

async function send(id: string): Promise<void> {
  const body = document.querySelector<HTMLTextAreaElement>(`#draftBody-${CSS.escape(id)}`)?.value;
  // An untouched draft keeps its styled body.
  const saved = body !== undefined && body !== _autoDrafts.find((draft) => draft.id === id)?.body && (await ask(editDraft, { id, body }));
  if (saved && !saved.ok) return failed('Send failed', `Your changes could not be saved, so nothing was sent. ${saved.error}`);
  const answer = await ask(sendDraft, { id });
  if (!answer.ok) return failed('Send failed', answer.error);
  if (answer.eml) {
    const { to, subject } = answer;
    const tracked = await ask(trackingMint, { to: [to], subject, html: answer.html, via: 'eml' });
    await on._ddBuildAndDownloadEml(to, subject, tracked.ok ? tracked.html : answer.html);
    await ask(handOffDraft, { id });
    showToast({ kind: 'info', title: '.eml draft saved — open it in your mail app' });
  } else showToast({ kind: 'success', title: answer.already ? 'Already sent' : '✓ Sent' });
  drop(id);
}

export function approveAutoDraft(id: string): Promise<void> {
  return takeOff(id, async () => {
    sending.add(id);
    await send(id).catch((failure: Error) => failed('Send failed', failure.message));
    sending.delete(id);
    renderAutoDrafts();
    return !_autoDrafts.some((draft) => draft.id === id);
  });
}

export async function _adBulkDiscard(): Promise<void> {
  const ids = [..._adSel];
  const detail = 'These are unsent drafts. Nothing is sent and nothing leaves this machine.';
  if (!ids.length || !(await showConfirm(`Discard ${counted(ids.length, 'draft')}?`, [detail], 'Discard'))) return;
  const answer = await ask(discardDrafts, { ids });
  if (!answer.ok) return failed('Bulk discard failed', answer.error);
  showToast({ kind: 'success', title: `Discarded ${answer.updated}`, msg: phrase('', answer.missing || '', ' could not be found') });
  _adSel.clear();
  await loadAutoDrafts();
}

export async function discardAutoDraft(id: string): Promise<void> {
  if (!(await showConfirm('Discard this draft? It will disappear and never send.', [], 'Discard'))) return;
  const shared = await ask(discardDraft, { id });
  const answer = shared.ok ? shared : await ask(discardOwnDraft, { id });
  if (!answer.ok) return failed('Could not discard', answer.error);
  showToast({
    kind: 'success',
    title: 'Draft discarded',
    msg: phrase('', answer.cancelledFollowups || '', ' chained follow-up(s) cancelled too'),
  });
  drop(id);
  renderAutoDrafts();
}

export function _autoRespondHtml(contact: { id?: string; autoRespond?: unknown }): Html {
  const isOn = contact.autoRespond === true;
  const title = isOn ? 'Auto-Respond ON — click to disable' : 'Auto-Respond OFF — click to enable';
  const own = { type: 'button', id: 'autoRespondToggle', class: `btn sm ${isOn ? 'ok' : 'muted'}`, title, 'aria-pressed': String(isOn) };
  return html`<button${attributes({ ...own, onclick: call('toggleAutoRespond') })}><span id="autoRespondLabel">Auto-Respond: ${isOn ? 'On' : 'Off'}</span></button>`;
}

export function renderAutoRespondToggle(contact: { id?: string; autoRespond?: unknown }): void {
  const drawn = document.getElementById('autoRespondToggle');
  const hadFocus = drawn === document.activeElement;
  if (drawn) drawn.outerHTML = _autoRespondHtml(contact).text;
  if (hadFocus) document.getElementById('autoRespondToggle')?.focus();
}

export async function toggleAutoRespond(): Promise<void> {
  const page = on._entityDetailState;
  const contact = page?.type === 'contact' ? page.record : undefined;
  const [contactId, email] = [firstText(contact ?? {}, 'id', 'contactId'), firstText(contact ?? {}, 'email')];
  if (!contact || !(contactId || email)) return failed('Auto-Respond', 'No contact loaded');
  const answer = await ask(switchAutoRespond, { contactId, email, enabled: contact['autoRespond'] !== true });
  if (!answer.ok) return failed(answer.error === noServer ? 'Auto-Respond error' : 'Auto-Respond failed', answer.error || 'Unknown error');
  Object.assign(contact, { autoRespond: answer.autoRespond, id: contact.id || answer.contactId });
  if (on._entityDetailState?.record === contact) renderAutoRespondToggle(contact);
  showToast({ kind: 'success', title: 'Auto-Respond', msg: answer.autoRespond ? 'Enabled for this contact' : 'Disabled' });
}

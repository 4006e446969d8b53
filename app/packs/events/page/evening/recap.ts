// The recap of an event: seen before it goes to anybody, put into the notes, or mailed.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import type { IconKey } from '#core/page/icons/icon.ts';
import { button, checkbox, field, iconButton, openDialog, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { drawAgain, isEventType } from '../card/open-page.ts';
import { eventRecap, logRecap, sendRecap } from '../../shared/evening/routes.ts';

type Button = HTMLButtonElement;
type Tone = '' | 'fault' | 'done' | 'partly';
const find = <Type extends HTMLElement>(id: string): Type | null => document.querySelector<Type>(`#${id}`);
const withCosts = (): boolean => find<HTMLInputElement>('evRcCosts')?.checked ?? false;
let recordId = '';

function say(id: string, words: string, tone: Tone = ''): void {
  const line = find(id);
  if (line) Object.assign(line, { textContent: words, className: `event-said ${tone}` });
}

const tool = (label: string, icon: IconKey, press: Call): Html => iconButton({ label, icon, small: true, press, more: { title: label } });

/** The buttons that an event adds to the head of its details. */
export function _edtEventHeaderBtns(record: Fields): Html | '' {
  const type = on._entityDetailState?.type ?? '';
  if (!isEventType(type) || !record) return '';
  return html`${button({ label: 'Recap', small: true, press: call('_evRecapOpen') })}
    ${tool('Send check-in links', 'mail', call('_epCheckinInvite', element))}
    ${tool('Email hosts the brief', 'file', call('_epHostBrief', element))}`;
}

export function _evRecapOpen(): void {
  recordId = on._entityDetailState?.id ?? '';
  const dialog = openDialog({
    id: 'evRecapModal',
    title: 'Event recap',
    width: 720,
    body: html`<div class="event-recap">
      ${checkbox({ label: 'Include costs', change: call('_evRecapLoad'), more: { id: 'evRcCosts' } })}
      <p id="evRcStatus" role="status"></p>
      <iframe id="evRcFrame" title="The recap" sandbox=""></iframe>
      ${field({ label: 'To', over: true, more: { id: 'evRcTo', placeholder: 'ann@example.com, ben@example.com' } })}
      ${textArea({ label: 'Message', over: true, rows: 2, more: { id: 'evRcMsg' } })}
      <p id="evRcMsgOut" role="status"></p>
    </div>`,
    actions: html`${button({ label: 'Log to notes', icon: 'pencil', press: call('_evRecapLog', element) })}
    ${button({ label: 'Send recap', kind: 'primary', press: call('_evRecapSend', element) })}`,
  });
  keepsTyped(dialog);
  void _evRecapLoad();
}

export async function _evRecapLoad(): Promise<void> {
  say('evRcStatus', 'building preview…');
  const [id, costs] = [recordId, withCosts()];
  const answer = await ask(eventRecap, { recordId: id, ...(costs && { includeCosts: '1' }) });
  if (id !== recordId || costs !== withCosts()) return;
  if (!answer.ok) return say('evRcStatus', answer.error || 'Could not build the recap.', 'fault');
  const { attended = 0, noShow = 0, score } = answer.stats;
  const frame = find<HTMLIFrameElement>('evRcFrame');
  if (frame) frame.srcdoc = answer.html;
  say('evRcStatus', `${attended} attended · ${noShow} no-show${score === null ? '' : ` · score ${score}/100`}`);
}

const logged: { readonly [result: string]: string } = { updated: 'Notes updated.', same: 'Already logged — nothing changed.' };

export async function _evRecapLog(pressed: Button): Promise<void> {
  const rest = atWork(pressed, 'Logging…');
  say('evRcMsgOut', '');
  const answer = await ask(logRecap, { recordId, includeCosts: withCosts() });
  if (!answer.ok) {
    rest();
    return say('evRcMsgOut', answer.error || 'Could not log.', 'fault');
  }
  say('evRcMsgOut', logged[answer.result] ?? 'Logged to Notes.', 'done');
  pressed.textContent = 'Logged ✓';
  setTimeout(rest, 1800);
  await drawAgain();
}

export async function _evRecapSend(pressed: Button): Promise<void> {
  const to = find<HTMLInputElement>('evRcTo')?.value.trim() ?? '';
  if (!to) return say('evRcMsgOut', 'Add at least one email address.', 'fault');
  const rest = atWork(pressed, 'Sending…');
  say('evRcMsgOut', '');
  const message = find<HTMLTextAreaElement>('evRcMsg')?.value.trim() ?? '';
  const answer = await ask(sendRecap, { recordId, to, message, includeCosts: withCosts() });
  if (!answer.ok) {
    rest();
    return say('evRcMsgOut', answer.error || 'Send failed.', 'fault');
  }
  const { sent, failed } = answer;
  const missed = failed.length ? ` Failed: ${failed.join('; ')}` : '';
  say('evRcMsgOut', `Sent to ${sent} recipient${sent === 1 ? '' : 's'}.${missed}`, missed ? 'partly' : 'done');
  pressed.textContent = 'Sent ✓';
  if (!missed) setTimeout(() => find<HTMLDialogElement>('evRecapModal')?.close(), 1600);
}

/** The reading pane of a record's mail. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, icon, iconButton, tryAgain, waitingRows } from '#core/page/kit.ts';
import { ownName } from '#core/shared/self.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import { type MailHtml, mailHtml } from '../../shared/mail-html.ts';
import type { HistoryMail } from '../../shared/record-mail.ts';
import { filesOf } from '../threads/threads.ts';
import { fitFrames, mailFrame } from './frame.ts';
import { kindOf, personOf, shareButton, tag } from './rows.ts';
import { _ceEmailsCache, _ehEmailDir, _ehSel, _ehThreads, photos, selectedMails } from './state.ts';
import { summarySlot } from './summaries.ts';

function portraitOf(mail: HistoryMail): Html {
  const address = on._zvMailAddrOf(mail.from);
  const isMine = on._zvMailIsMine(address);
  const named = on._zvMailHeaderName(mail.from) || (_ehEmailDir(mail) === 'in' ? personOf(mail).person : 'You');
  const picture = photos[address] ?? (isMine ? on._zvCfgCache?.avatar : undefined);
  return avatar({ name: (isMine && ownName(on._zvCfgCache ?? {})) || named, size: 24, picture });
}

const clock = (when: string): string => (Number.isNaN(Date.parse(when)) ? '' : `${nearDay(when)}, ${_clock(new Date(when))}`);

/** A message's first line. Among several it opens and closes the message. */
export function _ehPaneMsgHeader(mail: HistoryMail, index: number, isOpen: boolean, isSingle: boolean): Html {
  const isIn = _ehEmailDir(mail) === 'in';
  const { person, address } = personOf(mail);
  const kind = /^(sequence|followup|oneoff)$/i.test(mail.kind ?? '') && ` · ${kindOf(mail)[0]}`;
  const line = html`${portraitOf(mail)}${isIn ? tag('RECEIVED', '#10b981') : tag('SENT', '#06b6d4')}
    <span class="cut grow">${isIn ? 'From' : 'To'} <b>${person}</b> <span class="muted">${address && `<${address}>`}${kind}</span></span>
    <span class="num muted">${clock(mail.sentAt)}</span>`;
  if (isSingle) return html`<div class="letter-head">${line}</div>`;
  const own = {
    type: 'button',
    class: 'letter-head',
    'aria-expanded': String(isOpen),
    title: mail.snippet,
    onclick: call('_ehMsgToggle', index),
  };
  return html`<button${attributes(own)}><span class="letter-caret muted">${isOpen ? '▾' : '▸'}</span>${line}</button>`;
}

/** What is selected, with its newest message on top, which is the one that shows whole. */
export function paneHtml(): Html {
  const mails = selectedMails();
  const [newest] = mails;
  if (!newest || !_ehSel) return html``;
  const thread = _ehSel.kind === 'thread' && _ehThreads[_ehSel.i];
  const actions = [
    iconButton({ label: 'Reply', icon: 'reply', press: call('_ehCompose', newest.id, 'reply') }),
    iconButton({ label: 'Reply all', icon: 'replyall', press: call('_ehCompose', newest.id, 'replyall') }),
    iconButton({ label: 'Forward', icon: 'forward', press: call('_ehCompose', newest.id, 'forward') }),
    iconButton({ label: 'Open', icon: 'expand', press: call('_openEmailDetail', newest.id) }),
    thread && shareButton(newest.id),
  ];
  const message = (mail: HistoryMail, at: number): Html =>
    html`<article class="mail-message" data-mail="${mail.id}">${_ehPaneMsgHeader(mail, at, at === 0, mails.length === 1)}<div class="letter-body"></div></article>`;
  return html`<div class="row"><h3 class="grow">${thread ? thread.subject : newest.subject}</h3>${actions}</div>
    ${thread && summarySlot(_ehSel.i)}${mails.map(message)}`;
}

const read = new Map<string, MailHtml>();
type About = Partial<Pick<HistoryMail, 'from' | 'direction'>>;
const drawn = new WeakMap<Element, { id: string; mail: MailHtml; about: About }>();

export function drawBody(
  place: Element | null,
  id: string,
  mail: MailHtml,
  pictures = false,
  about: About = _ceEmailsCache[id] ?? {},
): void {
  if (!place) return;
  drawn.set(place, { id, mail, about });
  const offer = button({ label: 'Show pictures', small: true, press: call('_ehPictures', element) });
  const blocked =
    mail.remote && !pictures && html`<p class="pictures">${icon('image', 's')}Pictures from the web are not loaded.${offer}</p>`;
  const own = { 'data-mail': id, 'data-from': on._zvMailAddrOf(about.from), 'data-dir': about.direction === 'outbound' ? 'out' : 'in' };
  place.innerHTML = html`${blocked}${mailFrame(mail.html, pictures, own)}${filesOf({ id, files: mail.files })}`.text;
  fitFrames(place);
}

/** Loads the pictures of a message from the web, once. */
export function _ehPictures(pressed: Element): void {
  const place = pressed.closest('.letter-body');
  const shown = place && drawn.get(place);
  if (shown) drawBody(place, shown.id, shown.mail, true, shown.about);
}

const articleAt = (index: number): HTMLElement | undefined => document.querySelectorAll<HTMLElement>('#ehPane > .mail-message')[index];

/** Fills in a message that shows whole. */
export async function showMessage(index: number): Promise<void> {
  const [id, place] = [articleAt(index)?.dataset['mail'], articleAt(index)?.querySelector('.letter-body')];
  if (!id || !place) return;
  if (!read.has(id)) place.innerHTML = waitingRows({ rows: 1 }).text;
  const answer = read.get(id) ?? (await ask(mailHtml, { id }));
  if (!answer.ok) {
    const action = tryAgain(call('_ehMsgAgain', index));
    return void (place.innerHTML = empty({ text: answer.error, action, alert: true }).text);
  }
  read.set(id, answer);
  if (place.isConnected && place.previousElementSibling?.ariaExpanded !== 'false')
    drawBody(place, id, answer, on._emailSenderTrusted(_ceEmailsCache[id]?.from ?? ''));
}

export function _ehMsgToggle(index: number): void {
  const head = articleAt(index)?.firstElementChild;
  if (!head) return;
  const opens = head.ariaExpanded !== 'true';
  head.ariaExpanded = String(opens);
  head.querySelector('.letter-caret')?.replaceChildren(opens ? '▾' : '▸');
  if (opens) void showMessage(index);
  else head.nextElementSibling?.replaceChildren();
}

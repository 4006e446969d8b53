import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, icon, waitingRows } from '#core/page/kit.ts';
import { ownName } from '#core/shared/self.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type MailHtml, mailHtml } from '../../shared/mail-html.ts';
import type { HistoryMail, MailThread, RecordMail } from '../../shared/record-mail.ts';
import { filesOf } from '../threads/threads.ts';
import { fitFrames, mailFrame } from './frame.ts';

function whoWrote(mail: HistoryMail): string {
  if (mail.direction === 'inbound') return on._zvMailHeaderName(mail.from) || mail.contactName || mail.contactEmail || 'Unknown';
  return on._zvMailIsMine(on._zvMailAddrOf(mail.from)) ? ownName(on._zvCfgCache ?? {}) || 'You' : on._zvMailHeaderName(mail.from) || 'You';
}

const moment = new Intl.DateTimeFormat('en', { hour: 'numeric', minute: '2-digit', hourCycle: 'h23' });
const clock = (when: string): string => (Number.isNaN(Date.parse(when)) ? '' : `${nearDay(when)}, ${moment.format(new Date(when))}`);

function pictureOf({ from }: HistoryMail, photos: RecordMail['photos']): string | undefined {
  const address = on._zvMailAddrOf(from);
  return photos[address] ?? (on._zvMailIsMine(address) ? on._zvCfgCache?.avatar : undefined);
}

function message(mail: HistoryMail, isOpen: boolean, photos: RecordMail['photos']): Html {
  const name = whoWrote(mail);
  const head = { type: 'button', class: 'letter-head', 'aria-expanded': String(isOpen), onclick: call('_ehToggle', mail.id) };
  return html`<article class="mail-message" data-mail="${mail.id}" data-from="${mail.from}">
    <button${attributes(head)}>${avatar({ name, size: 24, picture: pictureOf(mail, photos) })}<b>${name}</b><span class="begins cut">${mail.snippet}</span><span class="num muted">${clock(mail.sentAt)}</span></button>
    <div class="letter-body"></div>
  </article>`;
}

/** A conversation with its newest message on top, which is the one that shows whole; `photos` are people's, by their address. */
export function readerOf({ subject, msgs }: MailThread, photos: RecordMail['photos']): Html {
  const newest = msgs.toReversed();
  return html`<h3>${subject}</h3>${newest.map((mail, at) => message(mail, at === 0, photos))}`;
}

const read = new Map<string, MailHtml>();

function draw(place: HTMLElement, id: string, mail: MailHtml, pictures: boolean): void {
  const show =
    mail.remote &&
    !pictures &&
    html`<p class="pictures">${icon('image', 's')}Pictures from the web are not loaded.${button({ label: 'Show pictures', small: true, press: call('_ehPictures', id) })}</p>`;
  place.innerHTML = html`${show}${mailFrame(mail.html, pictures)}${filesOf({ id, files: mail.files })}`.text;
  fitFrames(place);
}

function bodyOf(id: string): HTMLElement | null {
  return document.querySelector<HTMLElement>(`.mail-message[data-mail="${CSS.escape(id)}"] .letter-body`);
}

/** Fills in a message that shows whole. */
export async function showMessage(id: string): Promise<void> {
  const place = bodyOf(id);
  if (!place) return;
  if (!read.has(id)) place.innerHTML = waitingRows({ rows: 1 }).text;
  const answer = read.get(id) ?? (await ask(mailHtml, { id }));
  if (!answer.ok) return void (place.innerHTML = empty({ text: answer.error, alert: true }).text);
  read.set(id, answer);
  if (place.isConnected) draw(place, id, answer, on._emailSenderTrusted(place.parentElement?.dataset['from'] ?? ''));
}

/** Loads the pictures of a message from the web, once. */
export function _ehPictures(id: string): void {
  const [place, mail] = [bodyOf(id), read.get(id)];
  if (place && mail) draw(place, id, mail, true);
}

/** Shows a message whole, or its first words. */
export function _ehToggle(id: string): void {
  const place = bodyOf(id);
  const head = place?.previousElementSibling;
  if (!place || !head) return;
  const opens = head.ariaExpanded !== 'true';
  head.ariaExpanded = String(opens);
  if (opens) void showMessage(id);
  else place.replaceChildren();
}

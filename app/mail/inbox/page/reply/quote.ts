/**
 * The conversation that a reply carries under it, and the footer of its people. It goes out by mail: inline styles and
 * presentation tables, no scripts and no SVG.
 */
import { on } from '#core/page/handlers.ts';
import { attributes, html, type Html, trusted } from '#core/page/html.ts';
import { initials } from '#core/shared/initials.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _inboxAddrsIn, _zvBareAddr, _zvPhoneFmt, _zvRicherName, domainOf } from '../../shared/turns/names.ts';
import { _zvStripEmbeddedHistory } from '../../shared/turns/trimming.ts';
import { turnTime } from '../../shared/turns/turns.ts';
import { _inboxDomColor, _zvTurnPrimeDom, _zvTurnsPrimeDom, channelsOf, pairInForce, sideColours } from '../conversation/colours.ts';
import { messagesOf } from '../conversation/context.ts';
import { _zvAnswersFrom, _zvOrgOfDomain, isOwnDomain, userName } from '../conversation/identity.ts';
import { _zvDropDeadDecor, _zvRichNormalize, _zvStripEmbeddedHistoryHtml, tidyQuoted } from '../conversation/mail-html.ts';
import { showsPictures } from '../conversation/trust.ts';
import { _mailThreadTurns, type NamedTurn } from '../conversation/turns.ts';
import { inbox } from '../state.ts';
import { _zvCoLogoForDomain, _zvCoLogoIconLike, _zvOrgLogoForMail } from './logos.ts';

type Messages = readonly Partial<InboxMessage>[];

const font = 'font-family:Helvetica,Arial,sans-serif';

/** `YYYY-MM-DD HH:MM` on the writer's clock. What is no full time is shown as it stands. */
export function _qLocalStamp(value: unknown): string {
  const text = String(value ?? '').trim();
  const time = new Date(text);
  if (!/T\d\d:\d\d|Z$|[+-]\d\d:?\d\d$/.test(text) || Number.isNaN(time.getTime())) return text.slice(0, 16).replace('T', ' ');
  return `${localDay(time)} ${time.toTimeString().slice(0, 5)}`;
}

/** A colour mixed 88 % toward white. */
export function _qMix(colour: string): string {
  if (!/^#[\da-f]{6}$/i.test(colour)) return '#f4f4f8';
  const channels = channelsOf(colour).map((value) => Math.round(value + (255 - value) * 0.88));
  return `#${channels.map((value) => value.toString(16).padStart(2, '0')).join('')}`;
}

function table(cells: Html, more: Record<string, unknown> = {}): Html {
  return html`<table role="presentation" cellpadding="0" cellspacing="0" border="0"${attributes(more)}><tr>${cells}</tr></table>`;
}

function disc(letters: string, colour: string): Html {
  const style = `width:26px;height:26px;line-height:26px;border-radius:50%;background:${colour};color:#ffffff;font-size:10px;font-weight:bold;text-align:center;${font}`;
  return html`<div style="${style}">${letters || '·'}</div>`;
}

interface Bubble {
  who: string;
  col: string;
  org: string;
  bodyHtml: string;
  when: string;
  mine: boolean;
  /** It holds the sender's new note. */
  note?: boolean;
}

/**
 * The sides are the reader's: the user's bubbles stand on the left. The width of 82%, the body's 13px and `data-zvnote`
 * are how the note is found again when the mail comes back.
 */
function _qBubble({ who, col, org, bodyHtml, when, mine, note }: Bubble): Html {
  const side = mine ? 'left' : 'right';
  const face = html`<td width="30" valign="top" style="width:30px;padding-top:14px;padding-${mine ? 'right' : 'left'}:8px">${disc(initials(who), col)}</td>`;
  const badge = org && html` <span style="font-weight:normal;color:#888">· ${org}</span>`;
  const lines = [
    html`<div style="font-size:10px;font-weight:bold;color:${col};margin-bottom:3px">${who}${badge}</div>`,
    html`<div${attributes({ 'data-zvnote': note && '1' })} style="font-size:13px;line-height:1.5;color:#222">${bodyHtml ? trusted(bodyHtml) : html`<span style="color:#888">(no text)</span>`}</div>`,
    when && html`<div style="font-size:9px;color:#888;margin-top:4px">${when}</div>`,
  ];
  const words = html`<td style="background:${_qMix(col)};border:1px solid ${col};border-radius:14px;padding:9px 13px;text-align:left;${font}">${lines}</td>`;
  const bubble = table(mine ? html`${face}${words}` : html`${words}${face}`, {
    width: '82%',
    align: side,
    style: 'border-collapse:separate',
  });
  return table(html`<td align="${side}">${bubble}</td>`, { width: '100%', style: 'margin-bottom:10px' });
}

/** As in the reader: a picked palette paints the main counterparty, and every other party wears its company's colour. */
function _qColorFor(domain: string, isMine: boolean): string {
  const { own, other } = sideColours();
  if (isMine) return own;
  return !domain || (pairInForce() && domain === _zvTurnPrimeDom) ? other : _inboxDomColor(domain).c;
}

/** Whether a turn is the user's own, or a colleague's. */
const _qMineOf = ({ dir, _email }: NamedTurn): boolean => dir === 'out' || isOwnDomain(domainOf(_email));

const companyAt = (domain: string): string => (isFreeMail(domain) ? '' : _zvOrgOfDomain(domain));

function bubbleOf(turn: NamedTurn, richMap: Record<string, string>): Bubble {
  const { _name, _email, dir, si, mAt, mId, mFrom, text } = turn;
  const domain = domainOf(_email);
  const mine = _qMineOf(turn);
  const designed = si === 0 && richMap[mAt];
  const pictures = showsPictures({ id: mId, from: mFrom, dir }) ? 'shown' : 'blocked';
  const lines = _zvStripEmbeddedHistory(text).split('\n');
  const bodyHtml =
    (designed && _zvRichNormalize(tidyQuoted(_zvDropDeadDecor(_zvStripEmbeddedHistoryHtml(designed))), pictures)) ||
    lines.map((line) => html`${line}`).join('<br>');
  const when = turnTime(turn) ? _qLocalStamp(new Date(turnTime(turn)).toISOString()) : '';
  return { who: _name || 'Unknown', col: _qColorFor(domain, mine), org: companyAt(domain), bodyHtml, when, mine };
}

const heading = (words: string): Html =>
  html`<div style="margin:14px 0 10px;padding-top:10px;border-top:1px solid #e4e4ea;font-size:11px;font-weight:bold;color:#666;${font}">${words}</div>`;

const logoImage = (source: string, alt: string): Html | '' =>
  source && !/^data:image\/svg/i.test(source)
    ? html`<img src="${source}" alt="${alt}" height="18" style="height:18px;max-width:110px;vertical-align:middle;border:0" />`
    : '';

const digitsIn = (text: string): string => text.replace(/\D/g, '');

/** Whether somebody's number stands in the conversation itself. One that the user only has on file is nobody else's to know. */
function isGiven(phone: string, msgs: Messages): boolean {
  // Its beginning depends on the country that it is dialled from.
  const end = digitsIn(phone).slice(-8);
  const lines = msgs.flatMap(({ body = '', quoted = '' }) => `${body}\n${quoted}`.split('\n'));
  return end.length > 4 && lines.some((line) => digitsIn(line).includes(end));
}

function personRow(email: string, written: string, isSelf: boolean, msgs: Messages): Html {
  const { name: filed = '', title, phone: known = '' } = inbox._zvPeopleInfo[email] ?? {};
  const numbers = known.split(/[,;](?!\s*e?x)/i);
  const phone = (isSelf ? numbers : numbers.filter((one) => isGiven(one, msgs))).map(_zvPhoneFmt).join(', ');
  const [name, domain] = [_zvRicherName(written, filed), domainOf(email)];
  const logo = logoImage(_zvCoLogoForDomain(domain), companyAt(domain));
  const named = name && html`<div style="color:#222"><b>${name}</b>${title && ` · ${title}`}</div>`;
  const cells = [
    html`<td width="34" valign="top">${disc([...initials(name || email)][0] ?? '', _qColorFor(domain, isSelf || isOwnDomain(domain)))}</td>`,
    html`<td style="font-size:12px;line-height:1.4;color:#666;${font}">${named}<div>${email}${phone && ` · ${phone}`}</div></td>`,
    html`<td align="right" style="font-size:11px;color:#666;${font}">${logo} ${(!logo || _zvCoLogoIconLike(domain)) && companyAt(domain)}</td>`,
  ];
  return table(html`${cells}`, { width: '100%', style: 'margin-bottom:6px' });
}

/**
 * The people in the reply's To and Cc, after its sender. The thread's headers only improve their names: nobody who was
 * taken off comes back, and a blind copy is never read.
 */
export function _zvPeopleFooterHtml(msgs: Messages, fields: readonly string[], from = ''): string {
  const self = _zvAnswersFrom(msgs, from);
  const members = new Map(
    [self, ...fields.flatMap(_inboxAddrsIn)].filter(Boolean).map((email) => [email, email === self ? userName() : '']),
  );
  for (const { email, name } of [...fields, ...msgs.flatMap((mail) => [mail.from, mail.to, mail.cc])].flatMap(_emailHeaderAddrs)) {
    const known = members.get(email);
    if (known !== undefined && name.length > known.length && !name.includes('@')) members.set(email, name);
  }
  const rows = [...members].map(([email, name]) => personRow(email, name, email === self, msgs));
  return rows.length ? html`${heading('People on this email')}${rows}`.text : '';
}

/** What a reply says and whom it goes to, for the look in which its note is the top bubble. */
export interface QuoteNote {
  html?: string | undefined;
  /** The To and Cc values. */
  fields?: readonly string[];
  from?: string;
}

/** The inner HTML of a reply's island: the turns, the newest first, then the People footer. */
export function _zvThreadQuoteHtml(msgs: Messages, richMap: Record<string, string> | null = {}, note: QuoteNote = {}): string {
  // The server shortens very long texts for the reader. A mail hands them on whole.
  const wholeOf = (turn: NamedTurn): string => (turn.cut && turn.si === 0 && msgs.find(({ id }) => id === turn.mId)?.body) || turn.text;
  const turns = _mailThreadTurns(msgs).map((turn) => ({ ...turn, text: wholeOf(turn) }));
  _zvTurnsPrimeDom(turns);
  const from = _zvAnswersFrom(msgs, note.from);
  const own = { who: userName() || from, col: sideColours().own, org: companyAt(domainOf(from)), mine: true, note: true };
  const top = note.html !== undefined && _qBubble({ ...own, bodyHtml: note.html, when: _qLocalStamp(new Date().toISOString()) });
  const history = turns.length > 0 && [heading('Conversation history'), ...turns.map((turn) => _qBubble(bubbleOf(turn, richMap ?? {})))];
  const footer = html`<div data-zv-pplfooter="1">${trusted(_zvPeopleFooterHtml(msgs, note.fields ?? [], from))}</div>`;
  const closing = html`<div style="margin-top:10px;font-size:10px;color:#888;${font}">${logoImage(_zvOrgLogoForMail(), '')} Threaded by zovira</div>`;
  return html`<div style="max-width:680px">${top}${history}${footer}${closing}</div>`.text;
}

/** Makes the footer of the reply in the composer follow its To and Cc. */
export function _zvQuoteRefreshPeople(hash: string): void {
  const footer = document.querySelector('#inbCmpBody2 [data-zv-pplfooter]');
  const valueOf = (id: string): string => (document.getElementById(id) as HTMLInputElement | null)?.value ?? '';
  const from = valueOf('inbCmpFrom2') || on._mailFromSel;
  if (footer) footer.innerHTML = _zvPeopleFooterHtml(messagesOf(hash), [valueOf('inbCmpTo2'), valueOf('inbCmpCc2')], from);
}

/** What the reading pane shows: a conversation in one of its three views, and a message with its original. */
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { linked } from '#core/page/linked.ts';
import { capital } from '#core/shared/capital.ts';
import { beforeCredentials } from '#book/contacts/shared/name-marks.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _inboxVisAtts } from '../../shared/turns/attachments.ts';
import { _zvBareAddr } from '../../shared/turns/names.ts';
import { _inboxCleanSubject } from '../../shared/turns/threads.ts';
import { _inboxQuotedHtml, _inboxTurnHtml, _msgConvoBodyHtml, column, type ShownTurn, whenOf } from '../conversation/bubbles.ts';
import { _zvTurnsPrimeDom } from '../conversation/colours.ts';
import { _inboxMsgThreadHash, messagesOf } from '../conversation/context.ts';
import { _msgDisplayName, _zvMsgPersonOf, partyLabel } from '../conversation/identity.ts';
import { readerView } from '../conversation/looks.ts';
import { _zvMailBodyText } from '../conversation/mail-html.ts';
import { _inboxPeopleFromMsgs } from '../conversation/people.ts';
import { _inboxArrow } from '../conversation/row-marks.ts';
import { _mailThreadTurns } from '../conversation/turns.ts';
import { sumCardHtml, sumSlotHtml } from '../conversation/summary.ts';
import { waitingHtml } from '../conversation/waiting.ts';
import { inbox } from '../state.ts';
import { frameHtml } from './frame.ts';

/** The files of a message, each opened by a press. */
export function filesOf({ id, attachments }: Pick<InboxMessage, 'id' | 'attachments'>): Html | false {
  const { shown } = _inboxVisAtts(attachments);
  const one = ({ idx, name, mime }: (typeof shown)[number]): Html =>
    button({ label: name, icon: 'paperclip', small: true, kind: 'line', press: call('_mailFileOpen', id, idx, name, mime) });
  return shown.length > 0 && html`<div class="letter-files">${shown.map(one)}</div>`;
}

/**
 * A thread's turns, each message's files under the first that it carries. A mail of files, or of a signature alone, has no
 * words of its own and is still a part of its conversation.
 */
export function turnsOf(msgs: readonly InboxMessage[]): ShownTurn[] {
  const waiting = new Map(msgs.map((message) => [message.id, filesOf(message)]));
  const turns = _mailThreadTurns(msgs);
  const speaking = new Set(turns.map(({ mId }) => mId));
  const withWords = (message: InboxMessage): InboxMessage => {
    const words = message.body?.trim() || (!message.quoted && _zvMailBodyText(message)) || '(no text)';
    return speaking.has(message.id) ? message : { ...message, segments: [], body: words };
  };
  const all = msgs.some(({ id }) => !speaking.has(id)) ? _mailThreadTurns(msgs.map(withWords)) : turns;
  return all.map((turn) => {
    const files = waiting.get(turn.mId) ?? false;
    waiting.delete(turn.mId);
    return { ...turn, files };
  });
}

function mailCard(message: InboxMessage): Html {
  const { id, dir, subject, at, from, to, body, quoted } = message;
  const people = [from && `From ${from}`, to].filter(Boolean).join('  →  ');
  return html`<article class="${dir === 'in' ? 'mail-card' : 'mail-card out'}">
    <header>${_inboxArrow(message)}<b class="cut">${subject || '(no subject)'}</b><time>${whenOf(at)}</time></header>
    ${people && html`<p class="zvR-from">${people}</p>`}
    <div${attributes({ class: 'mail-card-text', dir: 'auto', tabindex: 0, 'data-links-of': dir === 'in' && _zvBareAddr(from) })}>${linked(body || _zvMailBodyText(message) || '(no body stored)')}</div>
    ${quoted && _inboxQuotedHtml(id, quoted)}${filesOf(message)}
    <p id="sum_${id}" aria-live="polite"></p>
    <footer>
      ${button({ label: 'Original', small: true, press: call('_inboxOpenOriginal', id) })}
      ${button({ label: 'Summarize', icon: 'sparkle', small: true, press: call('_inboxSummarize', id) })}
    </footer>
  </article>`;
}

function conversationHtml(hash: string, turns: ShownTurn[]): Html {
  if (readerView() === 'messages') return _msgConvoBodyHtml(turns, hash);
  if (readerView() === 'mails') return html`<div class="mail-cards">${messagesOf(hash).toReversed().map(mailCard)}</div>`;
  _zvTurnsPrimeDom(turns);
  return column(hash, turns.map(_inboxTurnHtml));
}

const together = new Intl.ListFormat('en-GB');
const mostNamed = 4;

function peopleLine(msgs: readonly InboxMessage[]): string {
  const people = Object.values(_inboxPeopleFromMsgs(msgs));
  const names = people.filter(({ own }) => !own).map(({ name, email }) => beforeCredentials(name || _msgDisplayName(email)));
  const shown = names.length > mostNamed ? [...names.slice(0, mostNamed - 1), `${names.length - mostNamed + 1} others`] : names;
  return together.format([...shown, ...(people.some(({ own }) => own) ? ['you'] : [])]);
}

function headHtml(hash: string, subject: string, line: Html | string, actions?: Html | false): Html {
  return html`<div id="inbThreadBarFallback"></div>
    <header class="mhead zvR-head">
      <span class="two"><h2 class="zvR-subj cut" title="${subject}">${subject}</h2><span class="zvR-meta">${line}</span></span>
      <span id="thco_${hash}"></span>${waitingHtml(hash)}<button type="button" id="qaDraftBadge" class="text-link sm" data-hash="${hash}" title="You have begun to answer this email’s questions" onclick="${call('_inboxQaTable', hash)}" hidden>Q&amp;A draft</button>${actions}
      ${iconButton({ label: 'How conversations look', icon: 'palette', press: call('_inboxBubblePicker', event) })}
    </header>
    <div class="reader-found" hidden></div>`;
}

export function threadHtml(hash: string, title: string): Html {
  const msgs = messagesOf(hash);
  const turns = turnsOf(msgs);
  const newest = msgs.at(-1)?.id ?? '';
  const original = iconButton({ label: 'The newest email as it was sent', icon: 'mailopen', press: call('_inboxOpenOriginal', newest) });
  return html`${headHtml(hash, title, html`<span class="cut">${peopleLine(msgs)}</span>`, original)}
    ${sumSlotHtml(hash)}
    <div class="reader-body" tabindex="0" role="region" aria-label="Conversation">${conversationHtml(hash, turns)}</div>`;
}

/** The address stands beside the name, which anybody may borrow. */
function senderLine(message: InboxMessage): Html {
  const { name, email, inb } = _zvMsgPersonOf(message);
  const address = email || _zvBareAddr(message.addr);
  const who = inb && address ? `${name} <${address}>` : capital(partyLabel(message));
  return html`${_inboxArrow(message)}<span class="cut">${who}</span><time>${whenOf(message.at)}</time>`;
}

function originalHtml(message: InboxMessage, rerender: string): Html {
  const envelope = Object.entries({ To: message.to, Cc: message.cc }).filter(([, line]) => line);
  return html`${envelope.map(([name, line]) => html`<p class="zvR-from">${name} ${line}</p>`)}${filesOf(message)}${frameHtml(message, rerender)}`;
}

/** Stands while a message's text is on its way. */
export function messageHeadHtml(message: InboxMessage): Html {
  return headHtml(_inboxMsgThreadHash(message), _inboxCleanSubject(message.subject), senderLine(message));
}

/**
 * The full view of one message. One that stands alone shows as it was sent; one of a conversation shows the turns, with its
 * original in a block that folds. `rerender` names what redraws a view outside the inbox.
 */
export function _inboxRenderMsgFull(message: InboxMessage, rerender = ''): Html {
  const head = messageHeadHtml(message);
  const hash = _inboxMsgThreadHash(message);
  const turns = message.mailClass ? [] : turnsOf(messagesOf(hash));
  const isOpen = inbox._inboxKeepOrigOpen;
  inbox._inboxKeepOrigOpen = false;
  const original = originalHtml(message, rerender);
  const toggle = { type: 'button', class: 'original-head', 'aria-expanded': String(isOpen), onclick: call('_inboxToggleOrigMsg', element) };
  const folded = (): Html[] => [
    conversationHtml(hash, turns),
    html`<section class="original"><button${attributes(toggle)}><span data-caret aria-hidden="true">${isOpen ? '▾' : '▸'}</span>Original message</button><div data-origbody ${!isOpen && 'hidden'}>${isOpen ? original : html`<template>${original}</template>`}</div></section>`,
  ];
  // The original stands where the newest turn does.
  const body =
    turns.length < 2 ? html`<div class="original alone">${original}</div>` : readerView() === 'messages' ? folded() : folded().reverse();
  const hasCard = on._zvInbLookOn() && document.getElementById('inboxMsgPane');
  const sum = !rerender && (hasCard ? sumCardHtml(hash) : sumSlotHtml(hash));
  return html`${head}${sum}<div class="reader-body" tabindex="0" role="region" aria-label="Message">${body}</div>`;
}

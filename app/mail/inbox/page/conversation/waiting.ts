/** Who waits for the user: the rule as this window knows it, the mark in the reader's head, and "no reply needed". */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { unquoted } from '#core/shared/header-addresses.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { personName } from '#book/records/shared/record-name.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { markMessage } from '../../shared/routes.ts';
import { _zvNameFlip, domainOf } from '../../shared/turns/names.ts';
import { senderOf, type Surroundings, threadNeeds } from '../../shared/waiting.ts';
import { inbox } from '../state.ts';
import { _inboxLiveHash, messagesOf } from './context.ts';
import { isOwnDomain, ownAddresses } from './identity.ts';

/** Whether somebody is on the user's own side: the user, or a colleague. */
export function ours(address: string): boolean {
  return ownAddresses().includes(address) || isOwnDomain(domainOf(address)) || inbox._zvPeopleInfo[address]?.team === true;
}

const around: Surroundings = { ours, lastSent: (address) => inbox._inboxLastSent[address] ?? '' };

/** The messages of a conversation, the newest first. */
export const newestFirst = (messages: readonly InboxMessage[]): InboxMessage[] => messages.toSorted((a, b) => b.at.localeCompare(a.at));

export const waits = (messages: readonly InboxMessage[]): boolean => threadNeeds(newestFirst(messages), around);

function chipHtml(hash: string): Html | false {
  const messages = messagesOf(hash);
  const last = newestFirst(messages)[0];
  const mark = (isOn: boolean, label: string, title?: string): Html =>
    html`<button type="button" class="text-link" title="${title}" onclick="${call('_zvNeedsReplyMark', hash, isOn)}">${label}</button>`;
  if (waits(messages))
    return html`<span class="zvNR-chip need" title="The newest message is theirs and unanswered">Needs reply ${mark(true, 'no reply needed', 'Clear it from Waiting on you')}</span>`;
  return (
    last?.dir === 'in' &&
    last.noreply === true &&
    html`<span class="zvNR-chip quiet" title="You marked this conversation as needing no reply">No reply needed ${mark(false, 'undo', 'Put it back under Waiting on you')}</span>`
  );
}

/** Stands beside the conversation's account in the reader's head. */
export const waitingHtml = (hash: string): Html => html`<span id="zvNR_${hash}">${chipHtml(hash)}</span>`;

export function paintWaiting(hash: string): void {
  const place = document.getElementById(`zvNR_${hash}`);
  const content = String(chipHtml(hash) || '');
  if (place && place.innerHTML !== content) place.innerHTML = content;
}

/** Says of a conversation that it needs no reply, or takes that back. A newer message of theirs waits again. */
export async function _zvNeedsReplyMark(given: string, isOn: boolean): Promise<void> {
  const hash = _inboxLiveHash(given);
  const last = newestFirst(messagesOf(hash))[0];
  if (!last?.id) return void showToast({ kind: 'info', title: 'Nothing to mark', msg: 'This conversation has no message to clear.' });
  const before = last.noreply === true;
  const show = (noreply: boolean): void => {
    last.noreply = noreply;
    paintWaiting(hash);
    on._zvInbAScreens.run();
  };
  show(isOn);
  if (isOn) {
    const undo = { actionLabel: 'Undo', onclickJs: call('_zvNeedsReplyMark', hash, false) };
    showToast({ id: 'needs-reply', kind: 'success', title: 'No reply needed', msg: 'Cleared from Waiting on you.', ...undo });
  }
  const answer = await ask(markMessage, { id: last.id, flag: isOn ? 'noreply' : 'noreply_off' });
  if (answer.ok) return;
  // A later press has its own answer to come.
  if (last.noreply === isOn) show(before);
  showToast({ id: 'needs-reply', kind: 'error', title: 'Not saved', msg: answer.error || 'not saved' });
}

const day = 86_400_000;
const forms = {
  clock: localFormat(undefined, { hour: 'numeric', minute: '2-digit' }),
  weekday: localFormat('en', { weekday: 'short' }),
};

/** How many days lie between two local days, whatever the clock did between them. */
export function daysBetween(from: Date, to: Date): number {
  return Math.round((new Date(to).setHours(0, 0, 0, 0) - new Date(from).setHours(0, 0, 0, 0)) / day);
}

/** A time in a word or two: the clock today, "Yesterday", the weekday, then the date. */
export function when(at: string | undefined): string {
  const time = new Date(at || 0);
  if (!time.getTime()) return '';
  const ago = daysBetween(time, new Date());
  if (ago === 0) return forms.clock.format(time);
  if (ago === 1) return 'Yesterday';
  return ago > 1 && ago < 6 ? forms.weekday.format(time) : nearDay(time);
}

export interface Person {
  name: string;
  email: string;
  dom: string;
}

/** The sender of a message, by the name that the book or the mail has for them. */
export function personOf(message: Partial<InboxMessage> | undefined): Person {
  if (!message) return { name: '', email: '', dom: '' };
  const email = senderOf({ from: message.from ?? '', ...(message.addr && { addr: message.addr }) });
  const known = inbox._zvPeopleInfo[email] ?? {};
  const written = unquoted(
    (message.from || message.addr || '').replace(/<[^>]*>/g, '').replace(email && new RegExp(RegExp.escape(email), 'gi'), ''),
  );
  return {
    name: known.name || personName(known) || _zvNameFlip(written, email) || on._zvPrettyLocal(email),
    email,
    dom: domainOf(email),
  };
}

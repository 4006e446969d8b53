/** What the mail card of the open record holds. */
import { keep, kept } from '#core/page/kept.ts';
import { _mailGroupThreads } from '#mail/inbox/shared/turns/threads.ts';
import type { SharedNode } from '#team/sharing/shared/room-view.ts';
import type { HistoryMail, RecordMail } from '../../shared/record-mail.ts';

export interface HistoryThread {
  /** The inbox's key of the same messages, under which their summary is stored. */
  key: string;
  subject: string;
  /** The newest first. */
  msgs: HistoryMail[];
  lastAt: string;
  inCount: number;
  outCount: number;
  hasSeq: boolean;
}

export const _ehEmailDir = ({ direction }: HistoryMail): 'in' | 'out' => (direction === 'inbound' ? 'in' : 'out');

/** The threads that the inbox makes of these mails, the latest first. */
export function _ehGroupThreads(emails: readonly HistoryMail[]): HistoryThread[] {
  const timed = emails.map((mail) => ({ ...mail, at: mail.sentAt, dir: _ehEmailDir(mail) }));
  return _mailGroupThreads(timed).map(({ key, title, msgs, latest }) => {
    const inCount = msgs.filter(({ dir }) => dir === 'in').length;
    const hasSeq = msgs.some(({ kind }) => kind === 'sequence');
    return { key, subject: title, msgs: msgs.toReversed(), lastAt: latest.sentAt, inCount, outCount: msgs.length - inCount, hasSeq };
  });
}

export let _ehLastEmails: HistoryMail[] = [];
export let _ceEmailsCache: { [id: string]: HistoryMail } = {};
export let _ehThreads: HistoryThread[] = [];
export let _ehFlat: HistoryMail[] = [];
export let photos: RecordMail['photos'] = {};
export let _ehSel: { kind: 'thread' | 'msg'; i: number } | null = null;
/** A mail of what is selected: by it the selection is found again when mail has come. */
let chosenId = '';

/** The mails of shared accounts that are on screen, by their item: who gets one has no copy of their own. */
export const sharedMail: Map<string, SharedNode> = new Map();

export const views = { thread: 'Threads', flat: 'Emails', columns: 'Sent and received' };
export type View = keyof typeof views;
const viewKey = 'zovira_eh_view';

export function _ehView(): View {
  const view = kept(viewKey) ?? '';
  return Object.hasOwn(views, view) ? (view as View) : 'thread';
}

export function choose(id: string): void {
  chosenId = id;
  const isThreads = _ehView() === 'thread';
  const found = isThreads
    ? _ehThreads.findIndex(({ msgs }) => msgs.some((mail) => mail.id === id))
    : _ehFlat.findIndex((mail) => mail.id === id);
  _ehSel = (isThreads ? _ehThreads : _ehFlat).length ? { kind: isThreads ? 'thread' : 'msg', i: Math.max(0, found) } : null;
}

export function setView(view: View): void {
  keep(viewKey, view);
  choose(chosenId);
}

export function hold(mail: Pick<RecordMail, 'emails' | 'photos'>): void {
  [_ehLastEmails, photos] = [mail.emails, mail.photos];
  _ceEmailsCache = Object.fromEntries(mail.emails.map((one) => [one.id, one]));
  _ehFlat = mail.emails.toSorted((a, b) => b.sentAt.localeCompare(a.sentAt));
  // Notices and newsletters are no conversations; the list of emails has them.
  _ehThreads = _ehGroupThreads(mail.emails.filter(({ mailClass }) => !mailClass));
  choose(chosenId);
}

/** The mails in the reading pane, the newest first. */
export function selectedMails(): HistoryMail[] {
  if (!_ehSel) return [];
  return _ehSel.kind === 'thread' ? (_ehThreads[_ehSel.i]?.msgs ?? []) : _ehFlat.slice(_ehSel.i, _ehSel.i + 1);
}

// What an account holds that a zone can show.
import { comparable } from '#book/records/shared/comparable.ts';
import { isGreeting } from '#mail/mailbox/shared/reading/greeting.ts';
import type { Block } from './blocks.ts';
import { cut } from './cut.ts';
import { _ymdLocal } from './dates.ts';
import type { TimelineEvent } from './payload.ts';
import { formTitleForReaders } from './tabs.ts';

export interface AccountMessage {
  id: string;
  dir: 'in' | 'out';
  from: string;
  at: string;
  body: string;
}
export interface AccountThread {
  /** Of its first message. */
  key: string;
  subject: string;
  /** The oldest first. */
  msgs: AccountMessage[];
}
/** Whether a thread is one of those that were picked. Its key changes when an older message of it comes in. */
export function isPicked(keys: readonly string[], { key, msgs }: Pick<AccountThread, 'key' | 'msgs'>): boolean {
  return keys.includes(key) || msgs.some(({ id }) => keys.includes(threadKey(id)));
}
export const threadKey = (firstId = ''): string => `th|${firstId}`;

/** A conversation as Work Zones tell it, without its messages. */
export interface ThreadDigest {
  subject: string;
  /** Of the last message. */
  at: string;
  from: string;
  lastDir: 'in' | 'out';
  count: number;
  inCount: number;
  outCount: number;
  lastIn: string;
  startedAt: string;
  summary: string;
}

export interface AccountCall {
  id: string;
  subject: string;
  at: string;
  txId: string;
  /** The meeting on the log that it is, or tells of. */
  meetingId?: string;
  summary: string;
  text: string;
  transcript: string;
  full: string;
  meeting: boolean;
  /** The summary is an AI's. */
  ai: boolean;
  /** Of its source: a transcript tells more than a note, and a note more than a logged activity. */
  rank: number;
}
/** A form that a reader sent, as the record that the zone is about keeps it in `roomIntake`. */
export interface Submission {
  at?: string;
  name?: string;
  formTitle?: string;
  fields?: Record<string, string>;
}

const longestSignature = 8;
const signOfSignature = /@|\d{3}[ .-]?\d{3}|\binc\.|llc|specialist|manager|director/;
const mostEvents = 14;

function tailOf({ body }: Pick<AccountMessage, 'body'>, count: number): string {
  return body
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .slice(-count)
    .join(' ⏎ ')
    .toLowerCase();
}

/** One letter to several people is one, whoever it greets: what it says would look like a signature. */
function letterOf({ body }: Pick<AccountMessage, 'body'>): string {
  const [first = '', ...rest] = body.trim().split('\n');
  return tailOf({ body: isGreeting(first.trim()) ? rest.join('\n') : body }, Infinity);
}

function withoutLines(body: string, count: number): string {
  const lines = body.split('\n');
  for (let left = count; left > 0 && lines.length;) if (lines.pop()?.trim()) left -= 1;
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** Takes the longest signature that two messages of one direction share out of all that end in it, in place. */
export function _stripCommonSig(messages: Pick<AccountMessage, 'dir' | 'body'>[]): void {
  for (const group of Map.groupBy(messages, ({ dir }) => dir).values()) {
    const letters = new Map(group.map((message) => [message, letterOf(message)]));
    const isOfTwo = (sharing: typeof group): boolean => new Set(sharing.map((message) => letters.get(message))).size > 1;
    for (let count = longestSignature; count > 0; count -= 1) {
      const byTail = [...Map.groupBy(group, (message) => tailOf(message, count))];
      const [, signed] = byTail.find(([tail, sharing]) => isOfTwo(sharing) && signOfSignature.test(tail)) ?? [];
      for (const message of signed ?? []) message.body = withoutLines(message.body, count);
      if (signed) break;
    }
  }
}

/** Two records of one call as one. */
export function _fold(first: AccountCall, second: AccountCall): AccountCall {
  const [winner, other] = second.rank > first.rank ? [second, first] : [first, second];
  const filled = (field: 'subject' | 'summary' | 'text' | 'txId'): string =>
    (winner[field].trim() || !other[field].trim() ? winner : other)[field];
  const longer = (field: 'transcript' | 'full'): string => (other[field].length > winner[field].length ? other : winner)[field];
  return {
    ...winner,
    subject: filled('subject'),
    summary: filled('summary'),
    text: filled('text'),
    txId: filled('txId'),
    transcript: longer('transcript'),
    full: longer('full'),
    meeting: winner.meeting || other.meeting,
  };
}

function submissionTitle({ formTitle = '', name = '' }: Submission): string {
  const what = /requested/i.test(formTitle)
    ? 'Quote requested'
    : /^quote/i.test(formTitle)
      ? 'Pricing metrics received'
      : formTitle.trim()
        ? formTitleForReaders(formTitle)
        : 'Form submitted';
  return name.trim() ? `${what} — ${name.trim()}` : what;
}

/** The owner's own test submissions are no milestones of the buyer's. */
export function submissionEvents(submissions: readonly Submission[], userName: string = ''): TimelineEvent[] {
  const own = userName.trim().toLowerCase();
  return submissions.flatMap((one) =>
    one?.at && !(own && one.name?.trim().toLowerCase() === own)
      ? { id: `intake:${one.at}`, title: submissionTitle(one), at: one.at, kind: 'intake' as const }
      : [],
  );
}

/** The latest calls and submissions by their local day, as the blocks rename and untick them. What the plan names itself is told once. */
export function timelineOf(
  calls: readonly Pick<AccountCall, 'id' | 'subject' | 'at' | 'txId'>[],
  submissions: readonly TimelineEvent[],
  blocks: readonly Block[],
): TimelineEvent[] {
  const logged = new Map(blocks.flatMap((block) => (block.kind === 'calllog' && block.calls) || []).map((row) => [row.id, row]));
  const unticked = new Set(blocks.flatMap((block) => (block.kind === 'tasks' && block.autoOff) || []));
  const steps = blocks.flatMap((block) => (block.kind === 'tasks' && !block.hidden && block.rows) || []);
  const planned = new Set(steps.map(({ due = '', label = '' }) => `${due} ${comparable(label)}`));
  const held = calls.map(({ id, subject, at, txId }): TimelineEvent => ({
    id,
    title: logged.get(id)?.title || subject,
    at: logged.get(id)?.at || at,
    kind: 'call',
    txId: cut(txId, 48),
  }));
  return [...held, ...submissions]
    .filter(({ id }) => !unticked.has(id))
    .map((event) => ({ ...event, id: cut(event.id, 48), title: cut(event.title, 120), at: _ymdLocal(event.at) }))
    .filter(({ at, title }) => at && title && !planned.has(`${at} ${comparable(title)}`))
    .sort((a, b) => b.at.localeCompare(a.at))
    .slice(0, mostEvents);
}

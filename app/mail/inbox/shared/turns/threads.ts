/** Which messages make one conversation. The lists, the reader and the server all group by this one rule. */
import { plainSubject, subjectPrefixes } from '#mail/mailbox/shared/reading/languages.ts';
import { _zvBareAddr } from './names.ts';

/** What grouping reads of a message. */
export interface Groupable {
  id: string;
  at?: string;
  dir?: string;
  direction?: string;
  subject?: string;
  from?: string;
  to?: string;
  addr?: string;
  contactEmail?: string;
  messageId?: string;
  inReplyTo?: string;
  references?: string;
}

export interface Thread<Message extends Groupable = Groupable> {
  /** `th|` and the ids between commas; a thread's summary is stored under it. */
  key: string;
  title: string;
  /** The oldest first. */
  msgs: Message[];
  ids: string[];
  latest: Message;
}

const noSubject = '(no subject)';

export function _inboxCleanSubject(subject: unknown): string {
  return plainSubject(String(subject ?? '')) || noSubject;
}

/** The subject of an answer, or of a mail that is sent on. */
export function answeringSubject(subject: unknown, prefix: 'Re' | 'Fwd' = 'Re'): string {
  const words = _inboxCleanSubject(subject);
  return words === noSubject ? `${prefix}:` : `${prefix}: ${words}`;
}

/** `in`, `out`, or empty when the row doesn't say. */
export function _mailDirOf({ dir, direction }: Pick<Groupable, 'dir' | 'direction'>): 'in' | 'out' | '' {
  const way = (dir || direction || '').replace(/bound$/, '');
  return way === 'in' || way === 'out' ? way : '';
}

const idsIn = (header = ''): string[] =>
  header
    .toLowerCase()
    .split(/[\s,]+/)
    .filter((id) => id.indexOf('@') > 0);

/** A message's own id, then those of the messages that it answers. */
export function _mailMsgIds({ messageId, inReplyTo, references }: Omit<Groupable, 'id'>): string[] {
  return [...idsIn(messageId), ...idsIn(inReplyTo), ...idsIn(references)];
}

/** Milliseconds; 0 for a time that can't be read. */
export function timeOf(when: string | undefined): number {
  return Date.parse(when ?? '') || 0;
}

export function threadKey(ids: readonly string[]): string {
  return `th|${ids.join(',')}`;
}

/** A short token for a key, safe in an element's id. Two 32-bit hashes, so that the threads of a large book never share one. */
export function _inboxHashKey(key: string): string {
  let [first, second] = [0x811c9dc5, 0x1505];
  for (let at = 0; at < key.length; at++) {
    first = Math.imul(first ^ key.charCodeAt(at), 0x01000193);
    second = Math.imul(second ^ key.charCodeAt(at), 0x5bd1e995) ^ (second >>> 15);
  }
  return `h${(first >>> 0).toString(36)}_${(second >>> 0).toString(36)}`;
}

/** Some programs write an id with its angle brackets, some without. */
export const bare = (id: string): string => id.replace(/[<>]/g, '');

/** Subject and other party, where both are known: all that ties a mail without usable headers to its thread. */
function topicOf(message: Groupable): string {
  const subject = _inboxCleanSubject(message.subject);
  const party = _zvBareAddr((_mailDirOf(message) === 'out' ? message.to : message.from) || message.addr || message.contactEmail);
  return party && subject !== noSubject ? `${party} ${subject.toLowerCase()}` : '';
}

/** Disjoint sets of the numbers below `count`. */
export function sets(count: number): { find(one: number): number; join(one: number, other: number): void } {
  const parents = Array.from({ length: count }, (_, at) => at);
  const find = (one: number): number => {
    let at = one;
    while (parents[at] !== at) at = parents[at] = parents[parents[at]!]!;
    return at;
  };
  return { find, join: (one, other) => void (parents[find(one)] = find(other)) };
}

/** The thread of messages that belong together, given in any order. */
export function threadOf<Message extends Groupable>(messages: readonly Message[]): Thread<Message> {
  const msgs = messages.toSorted((a, b) => timeOf(a.at) - timeOf(b.at));
  const ids = msgs.map(({ id }) => id);
  return { key: threadKey(ids), title: _inboxCleanSubject(msgs.find(({ subject }) => subject)?.subject), msgs, ids, latest: msgs.at(-1)! };
}

/**
 * Messages as threads, the newest thread first; of a message that is given twice the first counts. The identity headers
 * decide. A reply that names no message in the list, or a mail without an id, joins the last one of the same subject with
 * the same person: a subject alone never joins the mail of different people.
 */
export function _mailGroupThreads<Message extends Groupable>(messages: readonly Message[]): Thread<Message>[] {
  const { all, join, threads } = threading(messages);
  all.forEach(join);
  return threads();
}

interface Threading<Message extends Groupable> {
  all: readonly Message[];
  join(message: Message, at: number): void;
  threads(): Thread<Message>[];
}

/** The same, to be done in steps: `join` is called with each of `all`, in their order, before `threads` gives them. */
export function threading<Message extends Groupable>(messages: readonly Message[]): Threading<Message> {
  const byId = new Map<string, { message: Message; time: number }>();
  for (const message of messages) if (!byId.has(message.id)) byId.set(message.id, { message, time: timeOf(message.at) });
  const all = [...byId.values()].sort((a, b) => a.time - b.time).map(({ message }) => message);
  const present = new Set(all.flatMap(({ messageId }) => idsIn(messageId).map(bare)));
  const joined = sets(all.length);
  const firstToName = new Map<string, number>();
  const lastOnTopic = new Map<string, number>();
  return {
    all,
    join(message: Message, at: number): void {
      for (const id of _mailMsgIds(message).map(bare)) {
        if (!firstToName.has(id)) firstToName.set(id, at);
        joined.join(at, firstToName.get(id)!);
      }
      const topic = topicOf(message);
      if (!topic) return;
      const hasParent = _mailMsgIds({ ...message, messageId: '' }).some((id) => present.has(bare(id)));
      const isLoose = !hasParent && (!message.messageId || subjectPrefixes.test(message.subject ?? ''));
      if (isLoose) joined.join(at, lastOnTopic.get(topic) ?? at);
      lastOnTopic.set(topic, at);
    },
    threads(): Thread<Message>[] {
      // Going from the newest message, each thread is met at its latest.
      const groups = Map.groupBy(all.toReversed(), (_, at) => joined.find(all.length - 1 - at));
      return [...groups.values()].map((group) => threadOf(group.reverse()));
    },
  };
}

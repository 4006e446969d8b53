/** Every screen that acts on a conversation finds it by its hash, in the one map of thread contexts. */
import { isAccountKey } from '../../shared/bucket.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { _inboxCleanSubject, _inboxHashKey, _mailGroupThreads, type Thread, threadOf } from '../../shared/turns/threads.ts';
import { _mailCounterparty, accountOfDomain } from './identity.ts';
import { inbox } from '../state.ts';

export interface ThreadContext {
  key: string;
  title: string;
  /** The oldest first. */
  msgs: InboxMessage[];
  ids?: string[];
  latestId?: string;
  /** The message that a reply answers: the one on screen. */
  replyToId?: string;
  /** The quote leaves out what is later. */
  anchorAt?: string;
  _composeTo?: string;
  /** The HTML of designed messages, by their time. */
  _richMap?: Record<string, string>;
}

export const _inboxThreadData: Record<string, ThreadContext> = {};

/** The ids of a context's messages. */
export function threadIds({ ids, msgs }: ThreadContext): string[] {
  return ids?.length ? ids : msgs.flatMap(({ id }) => id || []);
}

export function messagesOf(hash: string): InboxMessage[] {
  return _inboxThreadData[hash]?.msgs ?? [];
}

type Threads = Map<string, Thread<InboxMessage>>;
let grouped: { pools: InboxMessage[][]; threads: Threads } | undefined;
/** Conversations that the reader loaded whole, by each of their ids: a list holds only the page that is in view. */
const loaded: Threads = new Map();

/** The lists' messages are grouped once a load. */
function listedThreads(): Threads {
  const pools = [inbox._inboxThreadMsgs, inbox._inboxFlatMsgs];
  if (grouped?.pools.every((pool, at) => pool === pools[at])) return grouped.threads;
  const threads = new Map(_mailGroupThreads(pools.flat()).flatMap((thread) => thread.ids.map((id) => [id, thread] as const)));
  grouped = { pools, threads };
  return threads;
}

/** A listed thread under its own key, with what the reader loaded of it beyond the list. */
function completed(listed: Thread<InboxMessage>): Thread<InboxMessage> {
  const whole = listed.ids.map((id) => loaded.get(id)).findLast(Boolean);
  const beyond = whole?.msgs.filter(({ id }) => !listed.ids.includes(id)) ?? [];
  return beyond.length ? { ...threadOf([...listed.msgs, ...beyond]), key: listed.key } : listed;
}

/** Mail that its conversation's row leaves out, as the user's own among what was received, belongs to that row's thread. */
function threadWith(id: string): Thread<InboxMessage> | undefined {
  const [threads, whole] = [listedThreads(), loaded.get(id)];
  const listed = threads.get(id) ?? whole?.ids.map((one) => threads.get(one)).findLast(Boolean);
  return listed ? completed(listed) : whole;
}

const hasSegments = (msgs: readonly InboxMessage[]): boolean => msgs.some(({ segments }) => segments?.length);

/** Makes sure of a thread's context. Replies quote what is stored, so whole messages never give way to a list's slim rows. */
function contextFor({ key, msgs }: Thread<InboxMessage>, message: InboxMessage): string {
  const hash = _inboxHashKey(key);
  const stored = _inboxThreadData[hash];
  const isRicher = stored && stored.msgs.length >= msgs.length && hasSegments(stored.msgs) && !hasSegments(msgs);
  if (isRicher) Object.assign(stored, { replyToId: message.id, key: stored.key || key });
  else if (stored?.msgs.length === msgs.length && stored.msgs.every((one, at) => one === msgs[at])) stored.replyToId = message.id;
  else _inboxThreadData[hash] = { key, title: _inboxCleanSubject(message.subject), msgs, replyToId: message.id };
  return hash;
}

/** The hash of a message's conversation, whose context then names this message as the one to answer. */
export function _inboxMsgThreadHash(message: InboxMessage): string {
  return contextFor(threadWith(message.id) ?? threadOf([message]), message);
}

/** Writes the context of a thread that a list shows, and gives its hash. Its `ids` are those that the row stands for. */
export function registerThread(thread: Thread<InboxMessage>): string {
  const { key, title, ids, latest } = thread;
  const hash = _inboxHashKey(key);
  _inboxThreadData[hash] = { key, title, msgs: completed(thread).msgs, ids, latestId: latest.id };
  return hash;
}

/** Where a thread's context lives now: a hash changes when its thread gains a message. An unknown hash comes back as it is. */
export function _inboxLiveHash(hash: string): string {
  const old = _inboxThreadData[hash];
  const ids = old?.key.startsWith('th|') ? threadIds(old) : [];
  const thread = ids.map((id) => listedThreads().get(id)).findLast(Boolean) ?? ids.map((id) => loaded.get(id)).findLast(Boolean);
  if (!thread) return hash;
  const live = _inboxHashKey(thread.key);
  if (!_inboxThreadData[live]) registerThread(thread);
  return live;
}

/** The conversations with mail of an account, as far as they are loaded, each once; the newest first. */
export function threadsOfAccount(companyId: string): { hash: string; thread: Thread<InboxMessage> }[] {
  const ofAccount = [...new Set(listedThreads().values())].filter(({ msgs }) => msgs.some((one) => one.companyId === companyId));
  return ofAccount.map((thread) => ({ hash: _inboxHashKey(thread.key), thread: completed(thread) }));
}

/** A message as the lists or an open conversation hold it. */
export function heldMessage(id: string): InboxMessage | undefined {
  return (listedThreads().get(id) ?? loaded.get(id))?.msgs.find((message) => message.id === id);
}

/** Takes in the whole messages of a conversation. The rows that the lists hold are filled in place, so that a mark shows everywhere. */
export function adoptConversation(messages: readonly InboxMessage[]): void {
  const thread = threadOf(messages.map((message) => Object.assign(heldMessage(message.id) ?? {}, message)));
  for (const id of thread.ids) loaded.set(id, thread);
}

/** Writes the context of a message's conversation afresh, for an answer to it, and gives its hash; with `asListed` it stands for its row's messages alone. */
export function registerThreadOf(id: string, asListed: boolean): string | undefined {
  const thread = (asListed && listedThreads().get(id)) || threadWith(id);
  if (!thread) return undefined;
  const hash = registerThread(thread);
  _inboxThreadData[hash]!.replyToId = id;
  return hash;
}

/** Messages have left their conversations, which must be loaded again to be whole. */
export function forgetConversations(ids: readonly string[]): void {
  for (const id of ids.flatMap((one) => loaded.get(one)?.ids ?? [])) loaded.delete(id);
}

/** The account whose mail is open; empty in the flat list and in the buckets of people, whose keys are contacts' ids. */
export function openAccount(): string {
  return inbox._inboxBox !== 'people' && isAccountKey(inbox._inboxCurKey) ? inbox._inboxCurKey : '';
}

/** The account that a message belongs to. The message says so itself; the bucket on screen is the last resort. */
export function _inboxMsgCompanyId(message: Partial<InboxMessage>): string {
  return (isAccountKey(message.companyId) && message.companyId) || accountOfDomain(domainOf(_mailCounterparty(message))) || openAccount();
}

/** The account to which files and teammates go from the columns beside the open mail: the bucket's, else the message's own. */
export function accountBeside(message: Partial<InboxMessage> | null = inbox._inboxRailLastMsg): string {
  return openAccount() || (message ? _inboxMsgCompanyId(message) : '');
}

const mostParents = 6;

/** Whether an account is another, or belongs to it. */
export function standsUnder(companyId: string, other: string): boolean {
  let at: string | undefined = companyId;
  for (let level = 0; at && level <= mostParents; level++) {
    if (at === other) return true;
    at = inbox._inboxCompanyParents[at];
  }
  return false;
}

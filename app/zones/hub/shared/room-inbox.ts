import { route, type Route } from '#core/shared/route.ts';
import type { Act } from './acts.ts';

/** A question or an answer of a conversation. */
export interface ThreadEntry {
  kind: 'q' | 'a';
  who: string;
  text: string;
  at: string;
  /** Of the owner's published answer: the `at` of its question. It alone can be changed and withdrawn. */
  to?: string;
}

/** Something that a reader did, with the zone that they did it in. */
export interface ZoneEvent extends Act {
  roomId?: string;
  roomName?: string;
  entityId?: string;
  entityType?: string;
  variant?: string;
  url?: string;
  /** What they did, where the kind alone does not tell it. */
  did?: string;
  /** Of such an act: it waits for the owner. */
  asks?: boolean;
  /** A visit, or reading, by somebody of the owner's side: it counts in no figure of what readers did. */
  byOwnSide?: boolean;
  /** The page is down, so nothing can be answered there. */
  isDown?: boolean;
  /** In a zone that a teammate shared: only they answer, and nothing of it waits for this user. */
  isTheirs?: boolean;
  /** The step that was ticked, and the account that it is about. */
  taskLabel?: string;
  acctName?: string;
  /** Later than the owner last looked. */
  isNew?: boolean;
  /** Of a question: it has a published answer; it is the last one of its thread; the whole conversation. Of a pricing request: it was closed. */
  answered?: boolean;
  threadTail?: boolean;
  thread?: ThreadEntry[];
  /** A pricing request that waits for the owner. */
  quoteOpen?: boolean;
}
export interface RoomInbox {
  ok: true;
  /** Questions and pricing requests that wait for the owner, in all zones. */
  unanswered?: number;
  newCount?: number;
  /** The newest first. */
  items?: ZoneEvent[];
}
/** Every act of every zone, or those of one; `only: 'new'` leaves out visits and what the owner has seen, and `replies` adds the owner's own. */
export const roomInbox: Route<{ roomId?: string; only?: 'new'; replies?: string }, RoomInbox> = route('GET', '/api/room/inbox');

const verbs: Record<string, string> = {
  view: 'opened the zone',
  question: 'asked a question',
  comment: 'left a comment',
  ping: 'pinged you',
  task: 'ticked off a step',
  form: 'submitted a form',
  click: 'clicked a link',
  tab: 'read a section',
  doc: 'opened a document',
  media: 'played a video',
  quote: 'sent their numbers for a quote',
  intake: 'filled in the intake',
  download: 'downloaded a file',
  reply: 'replied',
  note: 'left a note',
  request: 'sent a request',
  drop: 'added a file',
  answer: 'answered',
};

/** What somebody did, in words. */
export function verbOf({ kind, did, done, requested }: Pick<ZoneEvent, 'kind' | 'did' | 'done' | 'requested'>): string {
  if (did) return did;
  if (kind === 'task' && done === false) return 'unticked a step';
  return kind === 'quote' && requested === false ? 'saved pricing numbers' : (verbs[kind] ?? kind);
}

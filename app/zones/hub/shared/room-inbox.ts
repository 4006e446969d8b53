import { route, type Route } from '#core/shared/route.ts';

/** Something that a reader did in one of the user's zones. */
export interface ZoneEvent {
  kind: string;
  at: string;
  /** The reader. */
  name?: string;
  roomName?: string;
  roomId?: string;
  text?: string;
  /** What a question is about. */
  about?: string;
  taskLabel?: string;
  formTitle?: string;
  label?: string;
  entityId?: string;
  entityType?: string;
  /** Later than the owner last looked. */
  isNew?: boolean;
  /** Of a question: it has a published answer. */
  answered?: boolean;
}
export interface RoomInbox {
  ok: true;
  /** Questions of readers that wait for an answer. */
  unanswered?: number;
  newCount?: number;
  items?: ZoneEvent[];
}
export const roomInbox: Route<object, RoomInbox> = route('GET', '/api/room/inbox');

const verbs: Record<string, string> = {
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
};

export function verbOf(kind: string): string {
  return verbs[kind] ?? kind;
}

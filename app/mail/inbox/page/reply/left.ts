/** Replies that stood unsent when their window closed. The next one that shows their conversation gives them back. */
import { keep } from '#core/page/kept.ts';
import { keptList } from '../actions/favourites.ts';

export interface LeftReply {
  /** The messages of its conversation. */
  ids: string[];
  html: string;
  to: string[];
  /** It was on its way out, and may have left. */
  isLeaving?: boolean | undefined;
}

const storageKey = 'zovira_quick_replies';
const mostLeft = 20;

const leftReplies = (): LeftReply[] => keptList(storageKey) as LeftReply[];

export function leaveReplies(begun: readonly LeftReply[]): void {
  if (begun.length) keep(storageKey, JSON.stringify([...leftReplies(), ...begun].slice(-mostLeft)));
}

/** Takes out what was begun in the conversation of these messages. */
export function takeLeftReply(ids: readonly string[]): LeftReply | undefined {
  const all = leftReplies();
  const left = all.findLast((one) => one.ids.some((id) => ids.includes(id)));
  if (left) keep(storageKey, JSON.stringify(all.filter((one) => one !== left)));
  return left;
}

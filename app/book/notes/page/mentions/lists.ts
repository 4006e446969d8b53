import type { Mention } from '../../shared/note.ts';

/** The records tagged in each box so far, by the box's key. */
export const _mentions: { [key: string]: Mention[] } = {};

export interface ActiveMention {
  elementId: string;
  key: string;
  /** Where its "@" stands in the text. */
  at: number;
  /** The record that the box belongs to, as its type, a colon and its id. */
  scope: string;
}
interface State {
  _mentionActive: ActiveMention | null;
  _mentionTimer: number | undefined;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends State {}
}
Object.assign(window, { _mentionActive: null, _mentionTimer: undefined } satisfies State);

export function _mentionInit(key: string): void {
  _mentions[key] ??= [];
}
export function _mentionGet(key: string): Mention[] {
  return (_mentions[key] ??= []);
}
export function _mentionClear(key: string): void {
  _mentions[key] = [];
  document.getElementById(`mchips_${key}`)?.replaceChildren();
}

/** The records tagged in a note's box; the box begins anew. */
export function _noteMentionsTake(boxId: string): Mention[] {
  const taken = _mentionGet(boxId);
  _mentionClear(boxId);
  return taken;
}

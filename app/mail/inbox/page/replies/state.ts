/** What the lane of replies shows at this moment. */
import type { ReplyWaiting } from '#day/briefs/shared/reply-triage.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { byId } from '../lists/frame.ts';

export type Opened = Partial<InboxMessage> & Pick<InboxMessage, 'id' | 'dir' | 'from' | 'subject'> & { thin?: true };

export interface LaneState {
  on: boolean;
  /** The queue was read once, so an empty one is empty. */
  hasRead: boolean;
  items: ReplyWaiting[];
  total: number;
  idx: number;
  error: string;
  loadedAt: number;
  busy: boolean;
  msg: Opened | null;
  /** The answers being written, and what is said beside each, by the id of the reply. */
  text: Record<string, string>;
  note: Record<string, string>;
}

export const state: LaneState = {
  on: false,
  hasRead: false,
  items: [],
  total: 0,
  idx: 0,
  error: '',
  loadedAt: 0,
  busy: false,
  msg: null,
  text: {},
  note: {},
};

export const current = (): ReplyWaiting | undefined => state.items[state.idx];
export const isCurrent = (id: string): boolean => current()?.id === id;
export const laneShows = (): boolean => byId('zvRL')?.checkVisibility() === true;

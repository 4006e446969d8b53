import type { ToCome } from '#core/page/to-come.ts';

/** What the start page calls of features that may be absent: the step is left out then. */
interface Neighbours {
  _chatUnreadRoomCount(): number;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

import type { ToCome } from '#core/page/to-come.ts';
import type { Stop } from './history.ts';

/** What the menus, the history, the palette and the command bar call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  _navOpenEntity(stop: Stop): unknown;
  _chatUnreadRoomCount(): number;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

import type { LayoutEntry } from '../shared/layout.ts';

/** What the record page calls of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** Notes the cards that the user wrote, so that other pages can have them too. */
  _ccRegistrySyncFromLayout(type: string, layout: LayoutEntry[]): unknown;
  /** What a type's events call the things on their cards. */
  _evWordsOf(type: string): { [word: string]: string } | undefined;
  _EV_CARD_WORD: { [section: string]: string };
  /** An installed pack has no use for this card. */
  _packHidesCard(section: string): boolean;
  /** Draws a shared view into its place. */
  loadSharedRoom(roomId: string, mount?: HTMLElement): unknown;
  openShareAccountModal(): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;

import type { ToCome } from '#core/page/to-come.ts';

interface Neighbours {
  /** Draws the card on which an install joins its organization. */
  _tsPanelRender(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

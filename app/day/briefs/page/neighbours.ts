import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';

/** What the pages of the day call of features that may be absent: the step is left out then. */
interface Neighbours {
  /** Draws the buyers that came through the public home finder. */
  _findBriefHtml(buyers: unknown): Html;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

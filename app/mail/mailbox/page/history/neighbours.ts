import type { ToCome } from '#core/page/to-come.ts';
import type { Shareable } from '#core/page/offer-to-share.ts';

/** What the history calls of features that may be absent: what leads there is left out then. */
interface Neighbours {
  /** Shares an item into a view of its account, asking which where there are several. */
  _maybeShare(item: Shareable & { rootType?: string }): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

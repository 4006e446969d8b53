import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';

/** The editor of a buyer's page; without it the page's own tab stands alone, and the zone builder edits it. */
interface Neighbours {
  _zeTabs(zone: object, tab: string): Html;
  _zeAfter(view: object): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

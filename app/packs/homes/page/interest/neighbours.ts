import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';

/** The bar of what can be done with the ticked people, which the card of a home's matched buyers brings. */
interface Neighbours {
  _lbBarHtml(scope: string): Html;
  _lbOnCheck(scope: string): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

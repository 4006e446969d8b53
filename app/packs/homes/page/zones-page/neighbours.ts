import type { ToCome } from '#core/page/to-come.ts';

interface Neighbours {
  /** Says in `reCtyLine` which counties are read, and what came of it. */
  _reCtyLine(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

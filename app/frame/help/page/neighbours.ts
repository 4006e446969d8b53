import type { ToCome } from '#core/page/to-come.ts';

/** What help calls of features that may be absent: the step is left out then. */
interface Neighbours {
  _renderSystemMessage(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

import type { ToCome } from '#core/page/to-come.ts';

/** What this feature calls of others, where it is there. */
interface Neighbours {
  _inboxFitHeight(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

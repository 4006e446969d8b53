import type { ToCome } from '#core/page/to-come.ts';

/** What the composer calls of features that may be absent: the step is left out then. */
interface Neighbours {
  _inboxCloseCompose(): void;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

import type { ToCome } from '#core/page/to-come.ts';

/** What notes call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  _customEntityCurrentType: string;
  loadOppNotes(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

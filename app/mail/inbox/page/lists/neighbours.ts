import type { ToCome } from '#core/page/to-come.ts';

/** What the lists and bars call of features that may be absent: the control is left out then. */
export interface Neighbours {
  _inboxQaTable(hash: string): unknown;
  _zvInbAToFileReload(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

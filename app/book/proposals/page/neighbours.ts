import type { ToCome } from '#core/page/to-come.ts';

/** What the builder calls of the composer. */
interface Neighbours {
  _mailCompose(mail: { [option: string]: string }): unknown;
  /** The id of the editor that the Insert menu writes into, and the way back to its caret. */
  _evtTargetRte: string;
  _evtRestoreCaret(): void;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

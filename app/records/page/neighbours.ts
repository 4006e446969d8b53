import type { AnyRecord } from '#core/shared/records.ts';

export interface ShareItem {
  entityType: string;
  entityId: string;
  entityLabel: string;
  payload: object;
}

/** What the lists call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** Shows a hint under an element, once in a lifetime. */
  _hintOnce(key: string, under: Element): void;
  _openEntityPage(type: string, id: string, record?: AnyRecord): unknown;
  openBulkEnrollModal(): unknown;
  openShareModal(type: string, id: string, label: string, payload: object): unknown;
  openShareModalBulk(items: ShareItem[], summary: string): unknown;
  _availableSequences: { id: string; name?: string }[];
  /** Answers whether another window took the record. */
  _zvRouteOpen(message: { kind: string; id: string }): Promise<boolean>;
  _zvHandOff(message: { kind: string; id: string }): boolean;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;

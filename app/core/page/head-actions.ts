import type { AnyRecord } from '../shared/records.ts';
import type { Html } from './html.ts';

interface Shown {
  type: string;
  id: string;
  record: AnyRecord;
}

/** Draws what a feature offers in the head of a record's page, or nothing for this record. */
export type HeadAction = (shown: Shown) => Html | '';
const all: HeadAction[] = [];

export function addToHead(action: HeadAction): void {
  all.push(action);
}

export function headActions(shown: Shown): (Html | '')[] {
  return all.map((action) => action(shown));
}

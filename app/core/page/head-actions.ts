import type { Html } from './html.ts';

/** Draws what a feature offers in the head of a record's page, or nothing for this record. */
export type HeadAction = (record: { type: string; id: string }) => Html | '';
const all: HeadAction[] = [];

export function addToHead(action: HeadAction): void {
  all.push(action);
}

export function headActions(record: { type: string; id: string }): (Html | '')[] {
  return all.map((action) => action(record));
}

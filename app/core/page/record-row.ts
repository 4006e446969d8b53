import { html, type Html } from './html.ts';

/** The buttons over a record's page as another feature wants them: `beside` stands at the way back, `end` at the right. */
export interface RecordRow {
  beside: Html;
  end: Html;
}
type Dresser = (buttons: Html) => RecordRow | undefined;
let dress: Dresser | undefined;

/** Lets one feature lay out that row; where it answers nothing, the row stays as it is. */
export function dressRecordRow(by: Dresser): void {
  dress = by;
}

export function recordRow(buttons: Html): RecordRow {
  return dress?.(buttons) ?? { beside: html``, end: buttons };
}

import { html, type Html } from './html.ts';

type Offer = (record: { type: string; id: string }) => Html | '';
const offers: Offer[] = [];

/** Puts a button above the pages of the records for which `offer` gives one. */
export function addRecordButton(offer: Offer): void {
  offers.push(offer);
}

export function recordButtons(record: { type: string; id: string }): Html {
  return html`${offers.map((offer) => offer(record))}`;
}

import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';

/** Leads from Settings to the page of the record types, which people look for there. */
export function openTypeSettings(place: HTMLElement): void {
  const open = button({ label: 'Open record types', kind: 'line', press: call('goPanel', 'entity-types') });
  place.innerHTML = card({
    title: 'Record types and fields',
    body: html`<p>Keep lists of your own beside companies and contacts, such as vessels, sites or contracts, and choose the fields that each record has. Packs bring all that a line of work needs.</p>
      <div class="acts">${open}</div>`,
  }).text;
}

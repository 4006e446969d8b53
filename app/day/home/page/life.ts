import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, logoTile, pageHead, row } from '#core/page/kit.ts';
import { request } from '#core/shared/route.ts';
import { companyList, type CompanyRow } from '#book/companies/shared/company-list.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';

const mostShown = 50;

function placeRow({ id, name, domain }: CompanyRow): Html {
  const mark = logoTile({ name, picture: request(companyLogo, { id }).path });
  return row({ title: name || domain, detail: domain, mark, press: call('_openEntityPage', 'company', id) });
}

/** The first page of the personal side: its places, and what was visited last. */
export async function openLifeHome(place: HTMLElement): Promise<void> {
  const answer = await ask(companyList, { mode: 'life' });
  if (!('companies' in answer)) throw new Error(answer.error);
  const places = answer.companies.toSorted((one, other) => one.name.localeCompare(other.name));
  const none = empty({
    text: 'No places yet. “Re-sort” on their page finds the shops, clinics and utilities that write to you.',
    action: button({ label: 'Open Places', small: true, press: call('goPanel', 'places') }),
  });
  const rest = places.length > mostShown && html`<p class="muted">${places.length - mostShown} more are found by their name</p>`;
  const ways = [
    button({ label: 'Places', icon: 'store', small: true, press: call('goPanel', 'places') }),
    button({ label: 'Bills', icon: 'receipt', small: true, press: call('goPanel', 'bills') }),
  ];
  place.innerHTML = html`${pageHead({ title: 'Home', actions: ways })}
    <div class="life-home">
      ${card({ title: 'Places', count: places.length || undefined, body: places.length ? html`${places.slice(0, mostShown).map(placeRow)}${rest}` : none })}
      ${card({ title: 'Recently viewed', body: html`<div class="dash-rv-live"></div>` })}
    </div>`.text;
  on.renderRecentlyViewed();
}

import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';

/** Stands in the address of every logo: each is asked for once while the page lives, and again after a reload. */
export let _zvBootT = 0;

export function _zvWatermarkGone(image: Element): void {
  image.remove();
}

/** The logo of a company, faint behind the head of a card. */
export function _zvCardWatermark(companyId: string): Html | '' {
  if (!companyId) return '';
  _zvBootT ||= Date.now();
  const address = `${request(companyLogo, { id: companyId }).path}&v=${_zvBootT}`;
  return html`<img class="watermark" src="${address}" alt="" aria-hidden="true" loading="lazy" onerror="${call('_zvWatermarkGone', element)}" />`;
}

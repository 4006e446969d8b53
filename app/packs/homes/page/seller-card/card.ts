import { type Loader, loader, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { registerSection } from '#core/page/sections.ts';
import { packCards } from '../../shared/pack-cards.ts';
import type { SellerCard } from './state.ts';

const code: Loader<typeof import('./index.ts')> = loader(() => import('./index.ts'));

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** False where a record has no page for a seller. */
    sz?: SellerCard | false;
  }
}
const keyOf = ({ id, _idp = '' }: { id: string; _idp?: string }): string => _idp + id;

packCards.add('seller_zone');
registerSection({
  type: 'seller_zone',
  label: 'Seller’s page',
  desc: 'A page of their own for the seller: showings, feedback and where the price sits',
  category: 'core',
  defaultSize: { w: 5, h: 6 },
  fits: ['carried'],
  tables: ['prospect_room', 'document'],
  recordFields: ['sellerThread', 'sellerDocs', 'sellerPagePassword', 'sellerPageUrl', 'sellerCanAnswer', 'sellerUpdate', 'sellerUpdateAt'],
  async loadEntity({ type, id, record }) {
    if (!id || type === 'property' || !on._reIsCarried(type)) return { sz: false };
    return { sz: await (await code()).readCard(id, record) };
  },
  renderEntity(context) {
    const { sz } = context;
    if (!sz || !code.loaded) return '';
    const key = keyOf(context);
    code.loaded._szState[key] = sz;
    return html`<div id="sz_${key}">${code.loaded.cardHtml(key)}</div>`;
  },
});

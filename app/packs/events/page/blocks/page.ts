// The whole registration page around its blocks.
import { html, type Html } from '#core/page/html.ts';
import { readableOn } from '#core/shared/colour.ts';
import type { EventBrand, PageBlock, PageView } from '../../shared/page-design.ts';
import { deedOf } from './form.ts';
import { logoStrip, render, type RenderOptions } from './render.ts';

export interface ShownPage extends PageView {
  blocks: readonly PageBlock[];
  headerImage: string;
  full?: boolean;
}

/** The page's properties of style. Words on the accent are black or white, whichever reads better. */
export function pageLook({ accent, font }: Pick<EventBrand, 'accent' | 'font'>): { [property: string]: string } {
  return { '--accent': accent, '--on-accent': readableOn(accent), ...(font && { '--font': font }) };
}

/** The firms that the head names. Partners who have a place of their own further down stand there alone. */
function headFirms({ brand, blocks }: ShownPage): EventBrand {
  const isOwnPlace = blocks.some(({ kind, on }) => kind === 'partners' && on);
  return brand.page && isOwnPlace ? { ...brand, page: { ...brand.page, partners: [] } } : brand;
}

/** `card` is what stands beside the blocks: the form, or what followed on it. */
export function pageMain(event: ShownPage, card: Html, options: RenderOptions = {}): Html {
  const { title, headerImage, brand, blocks } = event;
  return html`<main>
    ${headerImage ? html`<img class="banner" src="${headerImage}" alt="" />` : ''}
    <header>${logoStrip(headFirms(event), options.preview ? 'Your logo' : '')}<h1>${title}</h1><a class="button jump" href="#card">${deedOf(event)}</a></header>
    <article id="blocks">${render(blocks, event, options)}</article>
    <aside id="card">${card}</aside>
    ${brand.footer ? html`<footer>${brand.footer}</footer>` : ''}
  </main>`;
}

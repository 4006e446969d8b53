// Videos, link cards, and whole web pages inside a zone.
import { attributes, html, type Html } from '#core/page/html.ts';
import type { BlockRow } from '#zones/hub/shared/blocks.ts';
import { _linkDomain, embedUrl, fileVideoUrl } from '../../shared/links.ts';
import { act, element } from '../base/act.ts';
import { button, escHref, escSrc, isWeb, outLink, portrait, tile, type Markup } from '../base/markup.ts';

const caption = (label?: string): Markup => (label ? html`<figcaption>${label}</figcaption>` : '');

export function fileVideoHtml(address: string, label?: string, look: string = ''): Html {
  return html`<figure class="zp-player ${look}">${caption(label)}<video src="${escSrc(address)}" title="${label || 'Video'}" controls preload="metadata" playsinline></video></figure>`;
}

/** Nothing for an address that is no video. */
function player(address?: string, label?: string): Markup {
  const frame = embedUrl(address);
  if (!frame) return fileVideoUrl(address) ? fileVideoHtml(fileVideoUrl(address), label) : '';
  return html`<figure class="zp-player">${caption(label)}<iframe src="${escSrc(frame)}" title="${label || 'Video'}" loading="lazy" allowfullscreen allow="encrypted-media *; fullscreen *; picture-in-picture"></iframe></figure>`;
}

export function mediaHtml(address?: string, label?: string): Html {
  return player(address, label) || outLink(address, label || 'Open');
}

function previewCard({ url, label = '', image, blurb }: BlockRow): Html {
  const domain = _linkDomain(url);
  const [letter = '?'] = domain || label;
  const cover =
    portrait(image, 'zp-cover') || html`<span class="zp-cover" aria-hidden="true" data-letter="${letter.toUpperCase()}"></span>`;
  return tile(url, html`${cover}<span class="zp-tile-words"><b>${label || domain || 'Open'}</b> <small>${domain}</small> ${blurb}</span>`);
}

export function linksHtml(items: readonly BlockRow[]): Html {
  return html`<div class="zp-grid">${items.map((item) => player(item.url, item.label) || previewCard(item))}</div>`;
}

export interface PageEmbed {
  title?: string;
  url?: string;
  html?: string;
  base?: string;
  height?: number;
}

/** Never with the same origin: what runs in the frame can't reach the zone, its storage or its cookies. */
const sandbox = 'allow-scripts allow-popups allow-popups-to-escape-sandbox allow-forms';

function withBase(markup: string, base?: string): string {
  if (!base || /<base\b/i.test(markup)) return markup;
  const head = /<head(?:\s[^>]*)?>/i.exec(markup);
  const at = head ? head.index + head[0].length : 0;
  return markup.slice(0, at) + html`<base href="${escHref(base)}">`.text + markup.slice(at);
}

export function pageEmbedHtml({ title, url, html: markup, base, height }: PageEmbed): Markup {
  if (!markup && !isWeb(url)) return '';
  const source = markup ? { srcdoc: withBase(markup, base) } : { src: url, loading: 'lazy' };
  return html`<div class="zp-embed">
    <div class="zp-row"><b>${title || 'Page'}</b>${url && outLink(url, 'Open in a tab')}${button('Expand', act('pgToggleFull', element), { 'data-held': true })}</div>
    <iframe${attributes({ sandbox, title: title || 'Page', referrerpolicy: 'no-referrer', style: height ? `--tall:${Number(height)}px` : undefined, ...source })}></iframe>
  </div>`;
}

export function pgToggleFull(control: HTMLElement): void {
  control.textContent = control.toggleAttribute('data-full') ? 'Back to the zone' : 'Expand';
}

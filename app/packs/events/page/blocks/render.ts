// Draws the blocks of a registration page, for its guests and for the previews in the app.
import { html, type Html } from '#core/page/html.ts';
import type { PageBlock, PageView } from '../../shared/page-design.ts';
import { whenLine } from '../../shared/when-line.ts';

export interface RenderOptions {
  /** Drawn inside the app. */
  preview?: boolean;
}

const paragraphs = (text: string): Html[] => text.split(/\n\s*\n/).flatMap((part) => (part.trim() ? [html`<p>${part.trim()}</p>`] : []));

function placeOf({ location, locationUrl, address }: PageView): Html | null {
  const words = [location, address].filter(Boolean).join(', ');
  if (!words) return null;
  const map = locationUrl || `https://www.google.com/maps/search/?api=1&query=${encodeURIComponent(words)}`;
  return html`<p><a href="${map}" target="_blank" rel="noreferrer">${words}</a></p>`;
}

function inside(block: PageBlock, view: PageView): Html | Html[] | null {
  switch (block.kind) {
    case 'when':
      return view.when ? html`<p class="when">${whenLine(view.when)}</p>` : null;
    case 'text':
      return paragraphs(block.useDescription ? view.description : block.text);
    case 'map':
      return placeOf(view);
    case 'hosts':
      return view.hosts.length
        ? html`<ul class="people">
            ${view.hosts.map(({ name, title, company }) => html`<li><b>${name}</b> ${[title, company].filter(Boolean).join(', ')}</li>`)}
          </ul>`
        : null;
    default:
      return null;
  }
}

export function render(blocks: readonly PageBlock[], view: PageView, _options: RenderOptions = {}): Html {
  const drawn = blocks.flatMap((block) => {
    const content = block.on ? inside(block, view) : null;
    const isEmpty = !content || (Array.isArray(content) && !content.length);
    return isEmpty
      ? []
      : [html`<section data-kind="${block.kind}">${block.title ? html`<h2>${block.title}</h2>` : ''}${content}</section>`];
  });
  return html`${drawn}`;
}

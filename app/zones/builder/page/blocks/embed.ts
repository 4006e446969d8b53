// A whole web page inside the zone: imported as a file, or shown by its address.
import { atWork } from '#core/page/at-work.ts';
import { call, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import { kindLabels } from '#zones/hub/shared/tabs.ts';
import { editors } from '../kinds.ts';
import { editBlock, tell } from '../state.ts';
import { _rbPickFile } from './pictures.ts';

/** The most characters of an imported page. */
const _RB_EMBED_MAX = 600 * 1024;
const relativePath = /\b(?:src|href)\s*=\s*["'](?!https?:|data:|#|\/\/)/i;
const kilobytes = (length: number): number => Math.round(length / 1024);

/** Word processors still save pages in the charsets of old, and name them in the page. */
async function textOf(file: File): Promise<string> {
  const charset = /charset\s*=\s*["']?([\w-]+)/i.exec(await file.slice(0, 2000).text())?.[1] ?? 'utf-8';
  try {
    return new TextDecoder(charset).decode(await file.arrayBuffer());
  } catch {
    return file.text();
  }
}

export function _rbEmbedClear(id: string): void {
  editBlock(id, (block) => (block.html = ''));
}

export async function _rbEmbedPick(id: string, pressed: HTMLButtonElement): Promise<void> {
  const file = await _rbPickFile('.html,.htm,text/html');
  if (!file) return;
  const done = atWork(pressed, 'Reading…');
  try {
    const page = await textOf(file);
    if (!page) return tell('error', 'That file was empty');
    const size = kilobytes(page.length);
    if (page.length > _RB_EMBED_MAX) {
      const advice = `Over ${kilobytes(_RB_EMBED_MAX)} KB the zone record gets heavy. Host it and use the URL instead.`;
      return tell('warn', `That page is ${size} KB`, advice);
    }
    editBlock(id, (block) => {
      Object.assign(block, { html: page, url: '' });
      if (!block.title || block.title === kindLabels['embed']) block.title = file.name.replace(/\.html?$/i, '');
      tell('success', 'Page imported', `${file.name} · ${size} KB`);
    });
  } catch (error) {
    tell('error', 'Could not read that file', (error as Error).message);
  } finally {
    done();
  }
}

editors.set('embed', {
  draw: ({ html: page = '', base, url }, id) => {
    const box = (name: string, label: string, held: string | undefined, placeholder: string, disabled = false): Html =>
      field({
        label,
        bare: true,
        value: held,
        disabled,
        input: call('_rbSet', id, name, value),
        change: call('_rbRenderSoon'),
        more: { placeholder },
      });
    const footnote = page
      ? 'The imported file wins — remove it to use a URL instead. An imported page cannot be blocked by the original host.'
      : 'A URL embed depends on that site allowing itself to be framed; many refuse and show blank. Importing the file avoids that entirely.';
    return html`${page && html`<p>Page imported — <b>${kilobytes(page.length)} KB</b> of markup, carried inside the zone ${button({ label: 'Remove', small: true, press: call('_rbEmbedClear', id) })}</p>`}
      ${!base && relativePath.test(page) && html`<p class="sm soon">This page loads images or styles by relative path. Set the original site address below, or they will not load.</p>`}
      ${button({ label: page ? 'Replace HTML file…' : 'Import an HTML file…', kind: 'line', small: true, press: call('_rbEmbedPick', id, element) })}
      ${box('base', 'Original site address', base, 'Original site address — makes relative images and styles load')}
      <p class="hint">— or, instead of a file, embed a live URL —</p>${box('url', 'Live URL', url, 'https…', page !== '')}<p class="hint">${footnote}</p>`;
  },
});

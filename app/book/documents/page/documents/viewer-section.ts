import { attributes, html, type Html } from '#core/page/html.ts';
import { empty } from '#core/page/kit.ts';
import { registerSection, type CardContext } from '#core/page/sections.ts';
import type { Document } from '../../shared/document.ts';
import { kindOf } from '../../shared/file-kind.ts';
import { keepPane } from '../viewer/pane.ts';
import { documentSource } from '../viewer/source.ts';

/** A document by itself, as other features show it among their own words. */
function still({ id, record }: CardContext): Html {
  const { filename = '', name = filename, mimeType, extractedText } = record as Document;
  const kind = kindOf(filename || name, mimeType);
  const src = documentSource(id, name, '').shown;
  if (kind === 'picture') return html`<div class="doc-pane"><img${attributes({ src, alt: name })} /></div>`;
  if (kind === 'pdf' || kind === 'page') return html`<div class="doc-pane"><iframe${attributes({ src, title: name })}></iframe></div>`;
  return extractedText
    ? html`<div class="doc-pane"><pre tabindex="0">${extractedText}</pre></div>`
    : empty({ text: 'There is nothing to read in this file yet.' });
}

registerSection({
  type: 'doc_viewer',
  label: 'Document viewer',
  desc: 'Shows the document that was chosen on the page',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 8, h: 7 },
  renderEntity(context) {
    if (context.type === 'document') return still(context);
    return html`<div>
      <div class="doc-pane" data-zvviewercard="${context.id}" hidden></div>
      <div data-zvviewerhint>${empty({ text: 'Choose a document on this page to read it here.' })}</div>
    </div>`;
  },
  afterRender: ({ id }, root) => keepPane(root, id),
});

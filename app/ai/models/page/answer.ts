import { html, trusted, type Html } from '#core/page/html.ts';
import { mdToHtml } from '../shared/markdown.ts';

/** An answer as models write it, in Markdown. */
export function _aiAnswerHtml(text: string): Html {
  return html`<div class="answer">${trusted(mdToHtml(text))}</div>`;
}

import { attributes, html, type Html, trusted } from '#core/page/html.ts';

/** The small label of a field. `text` is markup that the app wrote itself; what is long belongs into the tip. */
export function _eoLbl(text: string, hint?: string, tip?: string): Html {
  return html`<span${attributes({ class: 'label', title: tip })}>${trusted(text)}${hint && html`<small> — ${hint}</small>`}</span>`;
}

import './linked.css';
import { html, type Html } from './html.ts';

/** Plain text with its web addresses as links. */
export function linked(text: string = ''): Html {
  const pieces = text.split(/(https?:\/\/[^\s"'<>]*[^\s"'<>.,;:!?)\]])/i);
  return html`${pieces.map((piece, at) => (at % 2 ? html`<a class="linked" href="${piece}" target="_blank" rel="noopener noreferrer">${piece}</a>` : piece))}`;
}

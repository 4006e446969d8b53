import './linked.css';
import { linksIn } from '../shared/links-in.ts';
import { html, type Html } from './html.ts';

const link = (address: string, words: string): Html =>
  html`<a class="linked" href="${address}" target="_blank" rel="noopener noreferrer">${words}</a>`;

/** Plain text with its web addresses as links. */
export function linked(plain: string = ''): Html {
  return html`${linksIn(plain).map(({ text, address }) => (address ? link(address, text) : text))}`;
}

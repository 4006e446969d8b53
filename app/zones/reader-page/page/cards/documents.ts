// Customer examples, decks that are turned page by page, and the documents that a quote names.
import { handOver } from '#core/page/download.ts';
import { attributes, html, type Call, type Html } from '#core/page/html.ts';
import { isShownTo, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import { caseCta } from '../../shared/links.ts';
import { act, element } from '../base/act.ts';
import { send } from '../base/api.ts';
import { beacon } from '../base/beacons.ts';
import { busy } from '../base/controls.ts';
import { monthAndDay } from '../base/dates.ts';
import { cancelButton, openDialog, tell } from '../base/dialogs.ts';
import { button, escSrc, inRow, isPicture, isWeb, line, outLink, picture, type Markup } from '../base/markup.ts';
import { patch } from '../base/patch.ts';
import { redraw, zone } from '../base/state.ts';
import { reveal } from '../navigation.ts';
import { linksHtml } from './media.ts';

const brokenCovers = new Set<string>();

export function dropCover(cover: HTMLImageElement): void {
  brokenCovers.add(cover.getAttribute('src') ?? '');
  cover.remove();
}

function caseCard(row: BlockRow): Html {
  const { label, headline, blurb, image = '', url } = row;
  const cover = isPicture(image)
    ? !brokenCovers.has(image) &&
      html`<img class="zp-cover zp-whole" src="${escSrc(image)}" alt="" loading="lazy" onerror="${act('dropCover', element)}">`
    : html`<span class="zp-cover">${label || headline || 'Case study'}</span>`;
  const inner = html`${cover}<span class="zp-tile-words"><span class="zp-label">${label}</span> <b>${headline}</b> ${blurb} ${url && html`<span class="zp-link">${caseCta(row)}</span>`}</span>`;
  if (url) return outLink(url, inner, 'zp-tile');
  return isPicture(image)
    ? button(inner, act('csOpen', zone.drawn.cases.push(row) - 1), { class: 'zp-tile' })
    : html`<div class="zp-tile">${inner}</div>`;
}

export function casesHtml(rows: readonly BlockRow[] = []): Markup {
  const kept = rows.filter(({ label, headline, image, url }) => label || headline || image || url);
  return kept.length ? html`<div class="zp-grid">${kept.map(caseCard)}</div>` : '';
}

let lightbox: HTMLDialogElement | undefined;

function openLightbox(label: string, content: Html): HTMLDialogElement {
  lightbox?.close();
  const opened = openDialog('zp-lightbox', label, content);
  opened.addEventListener('click', ({ target }) => target === opened && opened.close());
  return (lightbox = opened);
}

export function csClose(): void {
  lightbox?.close();
}
export { csClose as dsClose };

export function csOpen(index: number): void {
  const row = zone.drawn.cases[index];
  if (!row) return;
  const words = [row.label, row.headline].filter(Boolean).join(' — ');
  const link = row.url && outLink(row.url, caseCta(row).replace(' →', ''), 'zp-button');
  openLightbox(
    words || 'Case study',
    html`${picture(row.image, 'zp-sheet', words)}${inRow(html`<b>${words}</b>`, link, cancelButton('Close'))}`,
  );
}

/** The page that each inline viewer shows. A new build may have put its deck elsewhere. */
const turnedTo = new Map<string, number>();
const deckKey = ({ label, pages = [] }: BlockRow): string => `${label} ${pages[0]}`;
const within = ({ pages = [] }: BlockRow, page: number): number => Math.max(0, Math.min(page, pages.length - 1));
const counter = ({ pages = [] }: BlockRow, page: number): string => `page ${page + 1} of ${pages.length}`;

/** At either end of the deck an arrow is hidden, and keeps its place. */
function arrows(deck: BlockRow, page: number, turn: (direction: number) => Call): [Html, Html] {
  const arrow = (sign: string, label: string, direction: number): Html =>
    button(sign, turn(direction), { class: 'zp-arrow', 'aria-label': label, disabled: within(deck, page + direction) === page });
  return [arrow('‹', 'Previous page', -1), arrow('›', 'Next page', 1)];
}

function deckViewer(deck: BlockRow, index: number): Html {
  const page = within(deck, turnedTo.get(deckKey(deck)) ?? 0);
  const [back, forward] = arrows(deck, page, (direction) => act('dsiNav', index, direction));
  const sheet = button(picture(deck.pages?.[page], 'zp-sheet'), act('dsOpen', index, page), {
    class: 'zp-bare',
    'aria-label': `Open ${deck.label || 'the document'} full size`,
  });
  return html`<div class="zp-deck" data-deck="${index}"${attributes({ 'data-key': deck.label })}>
    ${inRow(html`<b>${deck.label || 'Document'}</b><small aria-live="polite">${counter(deck, page)}</small>`, deck.url && outLink(deck.url, 'Download'))}
    <div class="zp-turn">${back}${sheet}${forward}</div>
  </div>`;
}

/** A picture without an address is a document of one page: a card would show a part of it, and lead nowhere. */
function asDocument(row: BlockRow): BlockRow {
  const isPage = !row.pages?.length && !row.url && isPicture(row.image);
  return isPage ? { ...row, pages: [row.image!] } : row;
}

export function documentsHtml(given: readonly BlockRow[]): Html {
  const rows = given.map(asDocument);
  const listed = rows.map((row) => ({ row, index: zone.drawn.decks.push(row) - 1 }));
  const plain = rows.filter(({ pages }) => !pages?.length);
  return html`${listed.map(({ row, index }) => Boolean(row.pages?.length) && deckViewer(row, index))}${plain.length > 0 && linksHtml(plain)}`;
}

/** All pages of a deck one below the other, as paper has them. */
export function deckSheets(index: number): Html {
  return html`<div class="zp-stack">${zone.drawn.decks[index]?.pages?.map((page) => picture(page, 'zp-sheet'))}</div>`;
}

export function dsiNav(index: number, direction: number): void {
  const deck = zone.drawn.decks[index];
  if (!deck?.pages?.length) return;
  const page = within(deck, turnedTo.get(deckKey(deck)) ?? 0);
  turnedTo.set(deckKey(deck), within(deck, page + (direction < 0 ? -1 : 1)));
  beacon('doc', deck.label);
  redraw();
}

let enlarged: { deck: BlockRow; page: number } | undefined;

export function dsOpen(index: number, page: number = 0): void {
  const deck = zone.drawn.decks[index];
  if (!deck?.pages?.length) return;
  enlarged = { deck, page: within(deck, page) };
  openLightbox(deck.label || 'Document', html``).addEventListener('keydown', ({ key }) => {
    if (key === 'ArrowLeft' || key === 'ArrowRight') dsNav(key === 'ArrowLeft' ? -1 : 1);
  });
  dsPaint();
  beacon('doc', deck.label);
}

export function dsNav(direction: number): void {
  if (enlarged) enlarged.page = within(enlarged.deck, enlarged.page + (direction < 0 ? -1 : 1));
  dsPaint();
}

export function dsPaint(): void {
  if (!enlarged || !lightbox) return;
  const { deck, page } = enlarged;
  const [back, forward] = arrows(deck, page, (direction) => act('dsNav', direction));
  const bar = inRow(
    html`<b>${deck.label || 'Document'}</b> <small>· ${counter(deck, page)}</small>`,
    deck.url && outLink(deck.url, 'Download', 'zp-button'),
    cancelButton('Close'),
  );
  patch(lightbox, html`<div class="zp-turn">${back}${picture(deck.pages?.[page], 'zp-sheet', counter(deck, page))}${forward}</div>${bar}`);
  if (!lightbox.querySelector(':focus:enabled')) lightbox.focus();
}

export function heldDocuments(documents: Block['docs'] = []): Html {
  return html`${documents.map(({ name, h, at }) => line(html`<b>${name}</b>`, [monthAndDay(at), ' ', button('Download', act('fetchDocument', element, h, name))]))}`;
}

export async function fetchDocument(pressed: HTMLButtonElement, h: string, name: string): Promise<void> {
  const answer = await busy(pressed, 'Fetching…', send('roomDoc', { h }, 'Could not fetch the document — try again.'));
  if (!answer.ok) return tell(answer.error);
  handOver(name, new Blob([Uint8Array.from(atob(answer.b64), (byte) => byte.charCodeAt(0))], { type: answer.mime }));
  beacon('doc', name);
}

export function _quoteDocRow(label: string = ''): BlockRow | undefined {
  const { blocks = [], cards = [], docs = [] } = zone.PAYLOAD ?? {};
  // What is kept from this reader can't be opened either.
  const shown = blocks.filter((block) => isShownTo(block, zone.VIEWER?.id, zone.REF));
  const rows = [
    ...shown.flatMap((block) => block.rows ?? []),
    ...cards.flatMap((one) => (one.items ?? one.rows ?? []) as BlockRow[]),
    ...docs,
  ];
  return label.trim() ? rows.find((row) => row?.label?.trim() === label.trim()) : undefined;
}

/** The button of the document that holds a quote, where the zone has that document. */
export function quoteDocHtml(label: string = ''): Markup {
  return _quoteDocRow(label)
    ? inRow(button('Open the quote', act('quoteDocOpen', zone.drawn.quoteDocs.push(label) - 1), { title: label }))
    : '';
}

export function quoteDocOpen(index: number): void {
  const label = zone.drawn.quoteDocs[index];
  if (!label) return;
  const { decks } = zone.drawn;
  const withPages = decks.findIndex((deck) => deck.label === label && deck.pages?.length);
  const address = decks.find((deck) => deck.label === label && isWeb(deck.url))?.url;
  const naming = [...document.querySelectorAll('.zp-card')].find(({ textContent }) => textContent.includes(label));
  if (withPages >= 0) dsOpen(withPages);
  else if (address) open(address, '_blank', 'noopener');
  else if (naming) reveal(naming, 'center');
}

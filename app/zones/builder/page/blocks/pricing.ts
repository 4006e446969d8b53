// What things cost, the numbers that a quote needs from the reader, and the quote itself once there is one.
import { ask } from '#core/page/ask.ts';
import { handOver } from '#core/page/download.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, select, textArea } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { dealMetrics } from '#book/deals/shared/pricing-routes.ts';
import { nameOf, type ListedDocument } from '#book/documents/shared/document.ts';
import type { Block, BlockRow } from '#zones/hub/shared/blocks.ts';
import { _qfMerge, headingIn } from '#zones/hub/shared/quote-fields.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { metricsName, metricsSheet } from '../../shared/metrics-sheet.ts';
import { editors } from '../kinds.ts';
import { _rbFind, _roomBlocks, _roomState, editBlock, tell } from '../state.ts';
import { accountFiles, attach, choiceOf, renewPages } from './documents.ts';

const tellAfterMs = 350;
const fieldsOf = ({ quoteFields, quoteGroups }: Block): string[] => _qfMerge(quoteFields, quoteGroups);

/** Takes the numbers that a deal's products are priced by. */
export async function _rbQfFromOpp(id: string, oppId: string, quiet: boolean = false): Promise<void> {
  if (!oppId || !_rbFind(id)) return;
  const answer = await ask(dealMetrics, { opportunityId: oppId });
  const say: typeof tell = (...told) => void (quiet || tell(...told));
  if (!answer.ok) return say('error', 'Pricing metrics', answer.error || 'could not read the opportunity');
  const { fields, products, opportunity } = answer;
  if (!fields.length) {
    const advice = products.length
      ? 'Its products have no pricing metrics yet — add them on the product page.'
      : 'Add the product(s) to the opportunity first.';
    return say('info', 'No metrics on that deal', advice);
  }
  const name = opportunity?.name ?? '';
  editBlock(id, (block) => Object.assign(block, { quoteFields: [...fields], quoteGroups: [], oppId, oppName: name }));
  say('success', 'Metrics pulled', `${fields.filter((line) => headingIn(line) === undefined).length} fields from ${name}`);
}

export function _rbQfSet(id: string, typed: string): void {
  const block = _rbFind(id);
  if (block) Object.assign(block, { quoteFields: typed.split('\n'), quoteGroups: [] });
}

/** Hands the seller the list as a sheet that the customer can fill in. */
export function _rbQfDownload(id: string): void {
  const lines = fieldsOf(_rbFind(id) ?? { kind: 'pricing' }).filter((line) => line.trim());
  if (!lines.length) return tell('info', 'Nothing to download', 'Add a metric field first.');
  const { text, count } = metricsSheet(lines);
  if (!count) return tell('info', 'Only sections here', 'There are headings but no metric fields under them yet.');
  const name = metricsName(_roomState.pf.company?.name);
  try {
    handOver(name, new Blob([text], { type: 'text/csv;charset=utf-8' }));
    tell('success', 'Downloaded', `${counted(count, 'metric')} as ${name}`);
  } catch (error) {
    tell('error', 'Download failed', (error as Error).message);
  }
}

/** The quotes that were offered last, in the order shown. */
export let _rbQuoteDocs: ListedDocument[] = [];

/** Names that say quote come first; any other PDF may be one. */
const isQuote = (document: ListedDocument): boolean =>
  /quote|proposal|pricing|offer|estimate/i.test(`${nameOf(document)} ${document.docCategory ?? ''}`);

export async function _rbQuotePick(id: string): Promise<void> {
  const answer = await accountFiles();
  if (!answer.ok) return tell('error', 'Could not load the account files', answer.error);
  const files = answer.documents.filter((one) => isQuote(one) || /pdf/i.test(`${one.mimeType} ${nameOf(one)}`));
  if (!files.length)
    return tell('info', 'No quote on this account yet', 'File it on the record, or save a proposal as a PDF from its deal.');
  _rbQuoteDocs = files.toSorted((a, b) => Number(isQuote(b)) - Number(isQuote(a)));
  const choice = choiceOf(_rbQuoteDocs, (at) => call('_rbQuoteLink', id, at));
  on._roomMiniModal('Which document is the quote?', choice);
}

export async function _rbQuoteLink(id: string, at: number): Promise<void> {
  const [document, block] = [_rbQuoteDocs[at], _rbFind(id)];
  if (!document || !block) return;
  const quoteLabel = nameOf(document) || 'The quote';
  const isDocs = ({ kind, hidden }: Block): boolean => kind === 'docs' && !hidden;
  if (!_roomBlocks.some(isDocs)) on._rbAdd('docs');
  const shelf = _roomBlocks.find(isDocs);
  const rowOf = (): BlockRow | undefined => shelf?.rows?.find(({ label }) => label === quoteLabel);
  const row = rowOf();
  // A quote that was written anew mostly keeps its name, and its reader must not be left with the old prices.
  const isNewer = block.quoteDocId !== document.id;
  Object.assign(block, { quoteDocId: document.id, quoteLabel, quoteAt: new Date().toISOString(), quoteLocked: true });
  if (shelf?.id && !row) await attach(shelf.id, document);
  else if (row && isNewer) await renewPages(row, document);
  on._roomCloseMini();
  on._rbRender();
  tell('success', 'Quote linked', `${quoteLabel} — the metric fields are closed.`);
  const { pages, image, url } = rowOf() ?? {};
  // Of some files the page can show the name alone.
  if (pages?.length || image || url) setTimeout(() => _rbQuoteTell(id), tellAfterMs);
}

export function _rbQuoteUnlink(id: string): void {
  editBlock(id, (block) => Object.assign(block, { quoteDocId: '', quoteLabel: '', quoteAt: '', quoteLocked: false }));
  tell(
    'info',
    'Quote unlinked',
    'The metric fields are open again. The document stays in Documents — remove it there if you want it gone.',
  );
}

/** Offers to tell the customer of a zone that is live; its page goes out first, with the quote. */
export function _rbQuoteTell(id: string): void {
  const { room, company } = _roomState.pf;
  if (!room || !isLive(room)) return;
  const whom = company?.name || 'you';
  void on._roomUpdateOffer('', undefined, {
    headline: 'Pricing is in your zone',
    message: `I’ve put the pricing together for ${whom} and it is in the zone now — you can read it on the page or download it. Happy to walk through it whenever suits.`,
    docLabel: _rbFind(id)?.quoteLabel ?? '',
  });
}

function priceRow(id: string, { item, price, note }: NonNullable<Block['rows']>[number], at: number): Html {
  const typed = (label: string, name: string, held?: string): Html =>
    field({ label, value: held, input: call('_rbRow', id, at, name, value) });
  return html`<div class="rb-row"><div class="grow">${typed('Item', 'item', item)}${typed('Price', 'price', price)}${typed('Note', 'note', note)}</div>
    ${iconButton({ label: 'Remove row', icon: 'close', small: true, press: call('_rbRowDel', id, at) })}</div>`;
}

function quotePart(block: Block, id: string): Html {
  const { quoteLabel, quoteLocked } = block;
  const { opps } = _roomState;
  const deals = [{ value: '', label: 'Choose a deal…' }, ...opps.map(({ id: deal, name }) => ({ value: deal, label: name }))];
  const asks = textArea({
    label: 'Numbers to ask for',
    over: true,
    rows: 6,
    value: fieldsOf(block).join('\n'),
    disabled: quoteLocked === true,
    input: call('_rbQfSet', id, value),
    more: { placeholder: quoteLocked ? '' : '## Size\nSeats\nSites' },
  });
  const hint = quoteLocked
    ? 'Closed while a quote is linked.'
    : 'One a line; a line starting “## ” is a heading. They fill these in on the page, and can ask for a quote.';
  return html`${asks}<p class="hint">${hint}</p>
    ${opps.length > 0 && !quoteLocked && select({ label: 'Take them from', value: '', choices: deals, change: call('_rbQfFromOpp', id, value) })}
    <div class="rb-choices">${button({ label: 'Download as a sheet', icon: 'download', small: true, press: call('_rbQfDownload', id) })}
    ${
      quoteLocked
        ? html`<span class="grow cut">Quote: <b>${quoteLabel}</b></span>${button({ label: 'Unlink', small: true, press: call('_rbQuoteUnlink', id) })}`
        : button({ label: 'Link a quote…', icon: 'link', small: true, press: call('_rbQuotePick', id) })
    }</div>`;
}

editors.set('pricing', {
  added({ id = '' }) {
    const [deal] = _roomState.opps;
    if (deal) void _rbQfFromOpp(id, deal.id, true);
  },
  draw: (block, id) => html`${(block.rows ?? []).map((row, at) => priceRow(id, row, at))}
    ${button({ label: 'Add a price', icon: 'plus', small: true, press: call('_rbRowAdd', id, { item: '', price: '', note: '' }) })}
    ${field({ label: 'Footnote', value: block.note, input: call('_rbSet', id, 'note', value) })}${quotePart(block, id)}`,
});

// Sections that only the page of a home buyer's household has: their best fits, inspections, and who their agent is.
import { ask } from '#core/page/ask.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, select, textArea } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { Block, InspectionRow } from '#zones/hub/shared/blocks.ts';
import { buyerDraft, fitsCount, generalHome, inspectionKey, newInspections, readAgent, setAgent } from '../../shared/buyers.ts';
import { editors } from '../kinds.ts';
import { _roomBlocks, _roomState, byId, editBlock, tell, type RoomState } from '../state.ts';
import { formatter } from './formatter.ts';
import { _rbPickFile, _rbShrinkImage } from './pictures.ts';

const inspections = 'bz_inspections';

export function _rbFitsHtml({ id = '', count }: Block): Html {
  const shown = fitsCount(count);
  const choices = ['1', '2', '3', '4', '5', '6'];
  return html`<p class="rb-choices">${select({ label: 'Show their best', value: String(shown), choices, change: call('_rbFitsSet', id, value) })}
    <span>${shown === 1 ? ' fit' : ' fits'} — scored from each person’s Buyer Profile at publish; a home they hid never shows.</span></p>`;
}

export function _rbFitsSet(id: string, count: string): void {
  on._rbSet(id, 'count', count);
  on._rbRender();
}

/** The homes that the page shows: false while they are due to be read, null before anybody asked. */
export let _bzInspHomes: { id: string; label: string }[] | false | null = null;
let homesOf: RoomState | undefined;

export async function _rbInspHomesLoad(): Promise<void> {
  if (_bzInspHomes !== false) return;
  const state = _roomState;
  _bzInspHomes = [];
  const answer = await ask(buyerDraft, { recordId: state.companyId });
  if (state !== _roomState) return;
  const { listings = [], fits = [], inspections: reports = [] } = answer.ok ? answer : {};
  const homes = [...listings, ...fits].filter(({ id, label }) => id && label);
  _bzInspHomes = [...new Map(homes.map(({ id, label }) => [id, { id: `listing:${id}`, label }])).values()];
  const added = _rbInspPull(reports);
  const words = 'Read on a listing, a property or a buyer, now on the block — the pages ride along at Publish.';
  if (added) tell('info', `${counted(added, 'inspection')} on file`, words);
  on._rbRender();
}

/** Adds the reports that no inspections block has yet; gives their number. */
export function _rbInspPull(reports: readonly InspectionRow[] = []): number {
  const blocks = _roomBlocks.filter(({ kind }) => kind === inspections);
  const [first] = blocks;
  if (!first) return 0;
  const off = new Set(blocks.flatMap(({ brought = [] }) => brought));
  const added = newInspections(
    blocks.flatMap(({ rows = [] }) => rows),
    reports.filter((report) => !off.has(inspectionKey(report))),
  );
  // Untouched, an editor has nothing to keep as a draft.
  if (added.length) first.rows = [...(first.rows ?? []), ...added];
  return added.length;
}

const rowOf = (block: Block, at: number): InspectionRow => (block.rows?.[at] as InspectionRow | undefined) ?? {};

export function _rbInspHome(id: string, at: number, chosen: HTMLSelectElement): void {
  const [home, homeLabel] = [chosen.value, chosen.selectedOptions[0]?.textContent ?? ''];
  const isListed = home !== '' && home !== 'other';
  editBlock(id, (block) =>
    Object.assign(rowOf(block, at), { home: isListed ? home : '', homeLabel: isListed ? homeLabel : '', other: home === 'other' }),
  );
}

export function _rbInspItemsClear(id: string, at: number): void {
  editBlock(id, (block) => (rowOf(block, at).items = []));
}

export function _rbInspItemsHtml(id: string, at: number, items: InspectionRow['items'] = []): Html {
  if (!items.length) return html``;
  const worth = (severity: string): number => items.filter((one) => one.severity === severity).length;
  const [major, review] = [worth('major'), worth('review')];
  const drop = button({
    label: '✕ items',
    small: true,
    kind: 'quiet',
    press: call('_rbInspItemsClear', id, at),
    more: { title: 'Drop the items — the findings you wrote stay' },
  });
  const lines = items.map(({ section, severity, ratingLabel = '', repairs, monitor, text }) => {
    const rating = ratingLabel + (repairs ? ' · repairs recommended' : monitor ? ' · monitor' : '');
    return html`<li><span class="rb-dot" data-severity="${severity}"></span> <b>${section}</b> ${rating} ${text}</li>`;
  });
  return html`<div class="rb-choices"><b>${counted(items.length, 'item')} from the report</b>${major > 0 && html`<span class="late">${major} to fix</span>`}
    ${review > 0 && html`<span class="soon">${review} to watch</span>`}${drop}</div><ul class="rb-items">${lines}</ul>`;
}

const outcomes = [
  { value: '', label: 'Not said yet' },
  { value: 'clear', label: 'Clear' },
  { value: 'items', label: 'Items to review' },
  { value: 'major', label: 'Major findings' },
];

function inspection(id: string, row: InspectionRow, at: number): Html {
  const line = (label: string, name: string, held?: string, type = 'text'): Html =>
    field({ label, type, value: held, input: call('_rbRow', id, at, name, value) });
  const homes = [{ value: '', label: 'Which home?' }, ...(_bzInspHomes || []).map((home) => ({ value: home.id, label: home.label }))];
  const known = row.home && !homes.some((home) => home.value === row.home) ? [{ value: row.home, label: row.homeLabel ?? row.home }] : [];
  return html`<div class="rb-row"><div class="grow">
      ${select({ label: 'Home', value: row.other ? 'other' : row.home, choices: [...homes, ...known, { value: 'other', label: 'Another home' }], change: call('_rbInspHome', id, at, element) })}
      ${line('What', 'item', row.item)}${line('Day', 'when', row.when, 'date')}${line('Inspector', 'who', row.who)}
      ${select({ label: 'Outcome', value: row.result, choices: outcomes, change: call('_rbRow', id, at, 'result', value) })}
      ${textArea({ label: 'Findings', over: true, rows: 3, value: row.note, input: call('_rbRow', id, at, 'note', value) })}
      ${_rbInspItemsHtml(id, at, row.items)}${line('Report', 'label', row.label)}${line('Its address', 'url', row.url)}
      ${Boolean(row.pagesOnFile) && html`<p class="hint">${counted(row.pagesOnFile ?? 0, 'page')} of the report on file; they go along at Publish.</p>`}</div>
    ${iconButton({ label: 'Remove row', icon: 'close', small: true, press: call('_rbRowDel', id, at) })}</div>`;
}

function chooserNote(answer: NonNullable<typeof readAgent.answer>): Html {
  return answer.me
    ? html`<p class="sm muted">Banner and listings: ${answer.me.name}</p>`
    : html`<p class="sm soon">Nobody yet: the banner falls back to your settings and the listings block stays empty.</p>`;
}

/** Draws whom the page takes for the agent, and the choice of another contact. */
export async function _rbAgentWhoLoad(id: string): Promise<void> {
  const answer = await ask(readAgent, {});
  const place = byId<HTMLElement>(`rbAgentWho_${id}`);
  if (!place) return;
  if (!answer.ok) return place.replaceChildren('Could not read who you are.');
  const { candidates, picked = '' } = answer;
  const byAddress = candidates.some(({ why }) => why === 'your email');
  const nobody = byAddress ? 'The contact with your email' : 'No contact carries your email — pick one';
  const people = candidates.map((one) => ({ value: one.id, label: `${[one.name, one.email].filter(Boolean).join(' · ')} — ${one.why}` }));
  place.innerHTML =
    html`${select({ label: 'You on the page', value: picked, choices: [{ value: '', label: nobody }, ...people], change: call('_rbAgentWhoSet', value, element) })}${chooserNote(answer)}`.text;
}

export async function _rbAgentWhoSet(contactId: string, chosen: HTMLSelectElement): Promise<void> {
  chosen.disabled = true;
  const answer = await ask(setAgent, { contactId });
  if (!answer.ok) {
    chosen.disabled = false;
    return tell('error', 'Could not save', answer.error || 'could not save');
  }
  const title = answer.me ? `You are ${answer.me.name} on the page` : 'Back to the contact with your email';
  tell('success', title, 'The preview redraws; the listings follow.');
  void on._bzPrepareCovers?.(_roomState.companyId, true);
  on._rbRender();
}

const ownFields = [
  ['role', 'Title'],
  ['phone', 'Office phone'],
  ['site', 'Website'],
  ['license', 'License number'],
] as const;

export async function _rbAgentPhoto(id: string): Promise<void> {
  const file = await _rbPickFile();
  const photo = file && (await _rbShrinkImage(file, 400));
  if (photo === '') tell('error', 'Could not read that file');
  if (photo) editBlock(id, (block) => (block['photo'] = photo));
}

editors.set('bz_fits', { draw: _rbFitsHtml });
editors.set(inspections, {
  draw: ({ rows = [] }, id) => {
    if (homesOf !== _roomState) {
      homesOf = _roomState;
      _bzInspHomes = false;
    }
    void _rbInspHomesLoad();
    return html`${rows.map((row, at) => inspection(id, row, at))}
      ${button({ label: 'Add an inspection', icon: 'plus', small: true, press: call('_rbRowAdd', id, { home: '', item: generalHome, items: [] }) })}`;
  },
});
editors.set('bz_agent', {
  draw: (block, id) => {
    void _rbAgentWhoLoad(id);
    const photo = block['photo'];
    return html`<div id="rbAgentWho_${id}"></div><p class="hint">What stays empty comes from your own contact record.</p>
      ${ownFields.map(([name, label]) => field({ label, value: String(block[name] ?? ''), input: call('_rbSet', id, name, value) }))}
      ${formatter({ id, field: 'body', label: 'About you', text: block.body, rows: 4 })}
      <div class="rb-choices">${typeof photo === 'string' && photo && html`<img class="rb-cover" src="${photo}" alt="" />`}
      ${button({ label: 'Another headshot…', small: true, press: call('_rbAgentPhoto', id) })}</div>`;
  },
});

import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import {
  button,
  chip,
  figure,
  iconButton,
  type MenuEntry,
  openList,
  openMenu,
  pageHead,
  pill,
  type Rows,
  type RowsView,
  select,
  waitingRows,
} from '#core/page/kit.ts';
import { keep, kept } from '#core/page/kept.ts';
import { type HeldList, readAgain } from '#core/page/long-list.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { request } from '#core/shared/route.ts';
import { contactById } from '#book/contacts/shared/contact-routes.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { dealList } from '../../shared/deal-routes.ts';
import { amountOf, dealMoney, fmtAmount } from '../../shared/money.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { type Quota, quotaRoute } from '../../shared/quota.ts';
import { listedCloseDay, isClosing, isLost, isWon, OPP_STAGES, stageName } from '../../shared/stages.ts';
import { stallingDeals } from '../../shared/stall.ts';
import { inOrder } from '../card/deal-row.ts';
import { moveDeal, sayMoved } from '../deal/stage.ts';
import './board.css';
import { quotaCard } from './quota-card.ts';

let book: HeldList<Opportunity> | undefined;
/** The book after the owner filter. */
let _pipeAllOpps: Opportunity[] = [];
/** The stages chosen with the chips; none means all. */
const _pipeStages = new Set<string>();
/** Where deals were put whose move is being saved. */
const moving = new Map<string, string>();
let _pipeDragId = '';
let _pipeQuotaData: Quota | undefined;
/** The book and the day that the board shows. A visit to a board on which nothing changed draws nothing. */
let drawn: { book: typeof book; day: string } | undefined;
/** Why each deal that has gone quiet counts as such. */
let stalls = new Map<string, string>();
const columns = new Map<string, RowsView<Opportunity>>();
let loads = 0;
/** How much room the quota took last time: the board waits below it, and isn't pushed down when it comes. */
const quotaHeight = 'zvPipeQuotaHeight';

const ownerOf = ({ owner }: Opportunity): string => String(owner ?? '').trim();
const rowsOf = (deals: readonly Opportunity[]): Rows<Opportunity> => ({
  count: deals.length,
  at: (index) => deals[index],
  key: ({ id }) => id,
});

/** A stage that another system named stands where it belongs by its words; its card says what it is called. */
function columnOf(deal: Opportunity): string {
  const stage = moving.get(deal.id) ?? stageName(deal);
  if (OPP_STAGES.includes(stage)) return stage;
  if (isWon({ stage })) return 'Closed Won';
  return isLost({ stage }) ? 'Closed Lost' : 'Prospecting';
}

/** In a million the cents say little, and the card has no room for them beside the day. */
const cardMoney = (deal: Opportunity): string => (amountOf(deal) < 1_000_000 ? dealMoney : fmtAmount)(deal.amount);

function dealCard(deal: Opportunity): Html {
  const { id, name, company, companyId, partnerId, partnerName, url, contactId, closeDate } = deal;
  const own = {
    class: 'deal-card',
    draggable: 'true',
    'aria-busy': moving.has(id) && 'true',
    'data-opp-id': id,
    'data-compid': companyId || partnerId || '',
    'data-company': company ?? '',
    'data-url': url ?? '',
    'data-cid': contactId ?? '',
    ondragstart: call('_pipeDragStart', event, id),
    ondragend: call('_pipeDragEnd'),
  };
  const isLate = !isClosing(columnOf(deal)) && Boolean(closeDate) && String(closeDate) < _zvTodayLocal();
  const quiet = stalls.has(id) && html`<span class="stalls" title="${stalls.get(id)}">${pill('Quiet', 'amber')}</span>`;
  const more = iconButton({ label: `More about ${name}`, icon: 'more', small: true, press: call('_pipeMenu', element, id) });
  return html`<div${attributes(own)}>
    <span class="row"><span class="cut mid grow" title="${name}">${name || 'Opportunity'}</span>${more}</span>
    <span class="row muted sm"><span class="cut grow">${[!moving.has(id) && stageName(deal) !== columnOf(deal) && stageName(deal), company || partnerName].filter(Boolean).join(' · ')}</span>${quiet}</span>
    <span class="row">${amountOf(deal) !== 0 && figure(cardMoney(deal))}<span class="grow"></span><span class="sm">${figure(nearDay(listedCloseDay(deal)), isLate ? 'late' : 'muted')}</span></span>
  </div>`;
}

function column(stage: string): Html {
  const own = {
    class: 'stage-column',
    'data-stage': stage,
    ondragover: call('_pipeDragOver', event, element),
    ondrop: call('_pipeDrop', event, stage),
  };
  return html`<section${attributes(own)}><header><h2 class="cut">${stage}</h2><span class="num muted"></span></header>${waitingRows({ rows: 5, marks: false })}<div></div></section>`;
}

function drawFrame(place: HTMLElement): void {
  drawn = undefined;
  const owners = select({ label: 'Owner', bare: true, choices: [], change: call('renderPipeline'), more: { id: 'pipelineOwnerFilter' } });
  const add = button({ label: 'New opportunity', kind: 'primary', press: call('createOppFromList') });
  const funnel = button({ label: 'Lead funnel', icon: 'filter', press: call('openLeadFunnel') });
  place.innerHTML =
    html`${pageHead({ title: 'Pipeline', actions: html`${owners}${funnel}${add}` })}<div id="pipelineQuota" style="min-height:${kept(quotaHeight) ?? 0}px"></div>
    <div id="pipelineStages" class="note-chips"></div><div id="pipelineBoard">${OPP_STAGES.map(column)}</div>`.text;
  for (const section of place.querySelectorAll<HTMLElement>('.stage-column')) {
    const { stage = '' } = section.dataset;
    const open = ({ id }: Opportunity): Promise<void> =>
      pipelineOpenOpp(section.querySelector<HTMLElement>(`[data-opp-id="${CSS.escape(id)}"]`));
    const list = { label: stage, rows: rowsOf([]), rowHeight: 66, write: dealCard, empty: html`<p class="muted">No deals</p>`, open };
    columns.set(stage, openList(section.lastElementChild as HTMLElement, list));
  }
}

/** Always from the whole book, so that choosing one owner takes no other out of the list. */
export function _pipePopulateOwners(deals: readonly Opportunity[], current: string): void {
  const owners = ['', ...[...new Set(deals.map(ownerOf))].filter(Boolean).toSorted()];
  const options = owners.map(
    (owner) => html`<option${attributes({ value: owner, selected: owner === current })}>${owner || 'All owners'}</option>`,
  );
  const filter = document.getElementById('pipelineOwnerFilter');
  if (filter) filter.innerHTML = html`${options}`.text;
}

/** Draws the chips and the cards in view from what this window holds. */
export function renderPipeline(): void {
  drawn = { book, day: _zvTodayLocal() };
  if (book) for (const waiting of document.querySelectorAll('#pipelineBoard [role=status]')) waiting.remove();
  const owner = typed('pipelineOwnerFilter');
  _pipeAllOpps = (book?.rows ?? []).filter((deal) => !owner || ownerOf(deal) === owner);
  const byStage = Map.groupBy(_pipeAllOpps, columnOf);
  const chips = OPP_STAGES.map((stage) =>
    chip({ label: stage, figure: byStage.get(stage)?.length ?? 0, on: _pipeStages.has(stage), press: call('_pipeStageToggle', stage) }),
  );
  const focused = document.activeElement?.closest('#pipelineStages > *')?.getAttribute('onclick');
  const bar = document.getElementById('pipelineStages');
  if (bar) rewrite(bar, html`${chips}`);
  if (focused) bar?.querySelector<HTMLElement>(`[onclick="${CSS.escape(focused)}"]`)?.focus();
  for (const section of document.querySelectorAll<HTMLElement>('#pipelineBoard > section')) {
    const { stage = '' } = section.dataset;
    const deals = byStage.get(stage) ?? [];
    section.hidden = _pipeStages.size > 0 && !_pipeStages.has(stage);
    section.querySelector('header > .num')!.textContent = shortMoney(deals.reduce((sum, deal) => sum + amountOf(deal), 0));
    columns.get(stage)?.show(rowsOf(inOrder(deals)));
  }
}

export function _pipeStageToggle(stage: string): void {
  if (!_pipeStages.delete(stage)) _pipeStages.add(stage);
  renderPipeline();
}

/** Draws the quota card, and reads the quota first unless it is held. */
export async function _pipeQuotaLoad(): Promise<void> {
  const answer = _pipeQuotaData ? undefined : await ask(quotaRoute, {});
  if (answer?.ok) _pipeQuotaData = answer.quota;
  const place = document.getElementById('pipelineQuota');
  if (!place) return;
  rewrite(place, quotaCard(_pipeQuotaData));
  place.style.minHeight = '';
  keep(quotaHeight, String(place.offsetHeight));
}

/** Takes a pass over notes and activities, so the board doesn't wait for it. */
async function markQuietDeals(): Promise<void> {
  const answer = await ask(stallingDeals, {});
  if (!answer.ok) return;
  stalls = new Map(answer.quiet.flatMap(({ why, ids }) => ids.map((id) => [id, why] as const)));
  if (!_pipeDragId) for (const list of columns.values()) list.redraw();
}

/** Reads the book and the quota again. A book that can't be read leaves the board as it was; before the first one, it throws. */
export async function loadPipeline(): Promise<void> {
  const load = ++loads;
  _pipeQuotaData = undefined;
  const quota = _pipeQuotaLoad();
  try {
    const read = await readAgain(request(dealList, { mode: 'work' }).path, 'opps', (deal: Opportunity) => deal, book);
    if (load !== loads) return;
    book = read;
  } catch (error) {
    if (!book) throw error;
    return void showToast({ kind: 'error', title: 'The board could not be read again', msg: error instanceof Error ? error.message : '' });
  }
  if (drawn?.book !== book || drawn.day !== _zvTodayLocal()) {
    _pipePopulateOwners(book.rows, typed('pipelineOwnerFilter'));
    renderPipeline();
  }
  void markQuietDeals();
  await quota;
}

export async function openBoard(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#pipelineBoard')) drawFrame(place);
  await loadPipeline();
}

/** A card leads to its deal's company, else to the company of its contact, else to that contact. */
export async function pipelineOpenOpp(card: HTMLElement | null): Promise<void> {
  const { compid, company = '', url = '', cid, oppId = '' } = card?.dataset ?? {};
  if (compid || company || url) return on.openEntity('company', { companyId: compid, name: company, url });
  if (!cid) return on.drillIntoOppDetail(oppId);
  const answer = await ask(contactById, { contactId: cid });
  if (!answer.ok || !answer.contact) return on.drillIntoOppDetail(oppId);
  const { contact } = answer;
  if (contact.company) await on.openEntity('company', { companyId: contact.companyId, name: contact.company, url: contact.url });
  else await on.openEntity('contact', { ...contact });
}

async function moveTo(id: string, stage: string): Promise<void> {
  const deal = _pipeAllOpps.find((one) => one.id === id);
  if (!deal || moving.has(id) || stageName(deal) === stage) return;
  if (isClosing(deal.stage))
    return void showToast({ kind: 'info', title: 'Locked', msg: `${stageName(deal)} deals can’t be moved. Delete if it was a mistake.` });
  moving.set(id, stage);
  renderPipeline();
  const answer = await moveDeal(id, stage);
  moving.delete(id);
  if (!answer?.ok) renderPipeline();
  if (!answer) return;
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not move', msg: answer.error || 'update failed' });
  // The one card moves; the notice of the write brings whatever else has changed.
  const { stageEnteredAt, closedDay } = answer.opp;
  Object.assign(book?.rows.find((one) => one.id === id) ?? {}, { stage: answer.opp.stage, stageEnteredAt, closedDay });
  stalls.delete(id);
  renderPipeline();
  sayMoved(`Moved to ${stage}`, answer);
  if (!answer.closedWon) return;
  _pipeQuotaData = undefined;
  await Promise.all([_pipeQuotaLoad(), on._productLinkModal(answer)]);
}

/** The way to move a deal without dragging it. */
export function _pipeMenu(anchor: Element, id: string): void {
  const deal = _pipeAllOpps.find((one) => one.id === id);
  const [now, isOver] = [stageName(deal ?? {}), isClosing(deal?.stage)];
  const moves = OPP_STAGES.map((stage) => ({ label: stage, on: stage === now, run: () => moveTo(id, stage) }));
  const ways: MenuEntry[] = isOver ? [{ heading: `${now} deals can’t be moved` }] : [{ heading: 'Move to' }, ...moves];
  openMenu(anchor, [{ label: 'Open the deal', icon: 'handshake', run: () => on.drillIntoOppDetail(id) }, 'line', ...ways], deal?.name);
}

export function _pipeDragStart(drag: DragEvent, id: string): void {
  _pipeDragId = id;
  drag.dataTransfer?.setData('text/plain', id);
  if (drag.dataTransfer) drag.dataTransfer.effectAllowed = 'move';
  document.getElementById('pipelineBoard')?.classList.add('dragging');
}

function markTarget(target?: Element): void {
  for (const section of document.querySelectorAll('#pipelineBoard > section')) section.classList.toggle('takes', section === target);
}

export function _pipeDragOver(drag: DragEvent, section: Element): void {
  if (!drag.dataTransfer?.types.includes('text/plain')) return;
  drag.preventDefault();
  markTarget(section);
}

export function _pipeDragEnd(): void {
  _pipeDragId = '';
  markTarget();
  document.getElementById('pipelineBoard')?.classList.remove('dragging');
}

export async function _pipeDrop(drop: DragEvent, stage: string): Promise<void> {
  const id = drop.dataTransfer?.getData('text/plain') || _pipeDragId;
  // A file is for the window.
  if (!id) return;
  drop.preventDefault();
  _pipeDragEnd();
  // Put back where it stood, a deal keeps the stage that another system named.
  const deal = _pipeAllOpps.find((one) => one.id === id);
  if (deal && stage && columnOf(deal) !== stage) await moveTo(id, stage);
}

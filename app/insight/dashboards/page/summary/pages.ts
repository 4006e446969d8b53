import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, cardGrid, empty, openDialog, pageHead, row, tabs } from '#core/page/kit.ts';
import { _zvAskP, showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { offerBack } from '#core/page/way-back.ts';
import { queryMeta } from '../../shared/query.ts';
import { changePages, summaryPages, type SummaryCard, type SummaryPage } from '../../shared/summary-page.ts';
import { _spRenderCard, _spRunCard } from './cards.ts';
import { _spActivePage, _spCardH, _spMeta, notePages, _spSavePage, _spSpan, _spState } from './state.ts';
import { _SP_TEMPLATES } from './templates.ts';

const place = (id: string): HTMLElement | null => document.getElementById(id);

/** Reads the pages and draws the one that showed before, else the first. */
export async function openSummaryPages(panel: HTMLElement): Promise<void> {
  const [answer, meta] = await Promise.all([ask(summaryPages, {}), ask(queryMeta, {})]);
  if (!answer.ok) throw new Error(answer.error);
  if (meta.ok) _spMeta.types = meta.types;
  const stands = place('spView')?.childElementCount && isKnown(answer.pages);
  if (stands && _spActivePage()) return runCards(new Set(['*']));
  _spState.pages = answer.pages;
  notePages(answer.pages);
  if (!_spActivePage()) _spState.activeId = answer.pages[0]?.id ?? '';
  if (!place('spView')) panel.innerHTML = html`<div id="spTabs"></div><div id="spView"></div>`.text;
  drawAll();
}

/** Another window's change to the pages is drawn; written records only run the cards that show them. */
export async function refreshSummaryPages(panel: HTMLElement, changed: Set<string>): Promise<void> {
  if (changed.has('summary_page') || changed.has('*')) {
    const answer = await ask(summaryPages, {});
    if (answer.ok && !isKnown(answer.pages)) return openSummaryPages(panel);
  }
  runCards(changed);
}
const core = ({ id, title, cards }: SummaryPage): object => ({ id, title, cards });
const isKnown = (pages: SummaryPage[]): boolean => JSON.stringify(pages.map(core)) === JSON.stringify(_spState.pages.map(core));

/** Reads anew what the cards show of these tables. */
function runCards(changed: Set<string>): void {
  for (const card of _spActivePage()?.cards ?? []) {
    if (card.kind !== 'ai' && (changed.has(card.query?.type ?? '') || changed.has('*'))) _spCardAgain(card.id);
  }
}

export function _spCardAgain(id: string): void {
  const card = _spActivePage()?.cards.find((one) => one.id === id);
  const shown = place(`spcard_${id}`);
  const body = shown?.querySelector<HTMLElement>('.sp-card-body');
  if (card && shown && body) void _spRunCard(card, body, shown);
}

function drawAll(): void {
  _spRenderTabs();
  _spRenderPage();
}

export function _spRenderTabs(): void {
  const bar = place('spTabs');
  if (!bar) return;
  const shown = _spState.pages.map(({ id, title }) => ({ key: id, label: title || 'Untitled' }));
  const add = button({ label: '+ New page', small: true, press: call('_spNewPage'), more: { title: 'New summary page' } });
  const template = button({
    label: '+ Template',
    small: true,
    press: call('_spTemplatePicker'),
    more: { title: 'Add a page from a template' },
  });
  bar.innerHTML =
    html`${tabs({ label: 'Summary pages', tabs: shown, on: _spState.activeId, press: (key) => call('_spSwitchPage', key) })}${add}${template}`.text;
}

export function _spSwitchPage(id: string): void {
  _spState.activeId = id;
  drawAll();
}

async function addPage(page: { title: string; cards: SummaryCard[] }): Promise<boolean> {
  const answer = await ask(changePages, { action: 'upsert', page });
  if (!answer.ok) showToast({ kind: 'error', title: 'The page was not added', msg: answer.error });
  if (!answer.ok || !answer.page) return false;
  const { id } = answer.page;
  notePages([answer.page]);
  // The news of it may have been faster than the answer.
  _spState.pages = [..._spState.pages.filter((one) => one.id !== id), answer.page];
  _spSwitchPage(id);
  return true;
}

export async function _spNewPage(): Promise<void> {
  const title = await _zvAskP('Name this summary page', 'Untitled page');
  if (title !== null) await addPage({ title: title.trim() || 'Untitled page', cards: [] });
}

export function _spTemplateGalleryHtml(): Html {
  return html`${_SP_TEMPLATES.map(({ id, label, about }) => row({ title: label, detail: about, press: call('_spUseTemplate', id) }))}`;
}

export function _spTemplatePicker(): void {
  openDialog({ id: 'spTplOv', title: 'Add a page from a template', width: 480, body: _spTemplateGalleryHtml() });
}

export function _spCloseTpl(): void {
  document.querySelector<HTMLDialogElement>('#spTplOv')?.close();
}

/** Each build has cards of its own, so a second press would add a second page. */
let isBuilding = false;

export async function _spUseTemplate(templateId: string): Promise<void> {
  const template = _SP_TEMPLATES.find(({ id }) => id === templateId);
  if (!template || isBuilding) return;
  isBuilding = true;
  if (await addPage(template.build()).finally(() => (isBuilding = false))) _spCloseTpl();
}

export async function _spRenamePage(): Promise<void> {
  const page = _spActivePage();
  const title = page && (await _zvAskP('Rename this summary page', page.title));
  const now = _spState.pages.find(({ id }) => id === page?.id);
  if (!now || typeof title !== 'string') return;
  now.title = title.trim() || 'Untitled page';
  drawAll();
  await _spSavePage(now);
}

export async function _spDeletePage(): Promise<void> {
  const page = _spActivePage();
  if (!page || !(await showConfirm('Delete this summary page and its cards?', [page.title], 'Delete'))) return;
  const answer = await ask(changePages, { action: 'remove', id: page.id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The page was not deleted', msg: answer.error });
  _spState.pages = _spState.pages.filter(({ id }) => id !== page.id);
  _spSwitchPage(_spState.pages[0]?.id ?? '');
}

export function _spRenderPage(): void {
  const view = place('spView');
  const page = _spActivePage();
  if (!view) return;
  if (!page) {
    view.innerHTML = html`${pageHead({ title: 'Summary pages' })}
      <p class="sp-lead">Live numbers and lists from your records, on pages of your own. Start from one of these, or with an empty page.</p>
      ${_spTemplateGalleryHtml()}`.text;
    return;
  }
  const actions = [
    button({ label: '+ Query card', small: true, press: call('_spAddCard', 'query') }),
    button({ label: '+ Metric card', small: true, press: call('_spAddCard', 'metric') }),
    button({ label: '+ AI summary', small: true, press: call('_spAddCard', 'ai') }),
    button({ label: 'Customize layout', small: true, press: call('_spLayoutMgr') }),
    button({ label: 'Rename', small: true, press: call('_spRenamePage') }),
    button({ label: 'Delete', small: true, press: call('_spDeletePage') }),
  ];
  const size = (card: SummaryCard): string => `grid-column:span ${_spSpan(card.w)};grid-row:span ${_spCardH(card)}`;
  const frames = page.cards.map((card) => html`<section class="card sp-card" id="spcard_${card.id}" style="${size(card)}"></section>`);
  const grid = frames.length ? cardGrid(frames) : empty({ text: 'No cards yet. Add a card to start composing this view.' });
  view.innerHTML = html`${pageHead({ title: page.title || 'Untitled', actions })}${grid}`.text;
  for (const card of page.cards) _spRenderCard(card, place(`spcard_${card.id}`)!);
}

/** Its filters and what an AI wrote go with it, so one press brings it back. */
export function _spRemoveCard(id: string): void {
  const page = _spActivePage();
  const removed = page?.cards.find((card) => card.id === id);
  if (!page || !removed) return;
  const at = page.cards.indexOf(removed);
  // The pages may have been read again by the time that it comes back.
  const pageNow = (): SummaryPage | undefined => _spState.pages.find((one) => one.id === page.id);
  const redrawn = (): void => {
    void _spSavePage(pageNow());
    _spRenderPage();
  };
  page.cards = page.cards.filter((card) => card !== removed);
  redrawn();
  offerBack(`${removed.title || 'The card'} was removed`, { list: () => pageNow()?.cards, at, entry: removed, redrawn });
}

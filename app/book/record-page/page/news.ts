import { sectionsShown } from '#core/page/card-refresh.ts';
import { on, wrap } from '#core/page/handlers.ts';
import { shownPanel, touches } from '#core/page/panels.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { _lmEnsurePages } from '../shared/layout.ts';
import { isUnsaved } from './arrange/save.ts';
import { hasOtherZones } from './around/zone-tab.ts';
import { baseScope } from './layout/scope.ts';
import { hostPanel } from './open.ts';
import type { PageState } from './page-state.ts';
import { _zvEntitySignals, takeSignals } from './draw/load-board.ts';
import { underWay } from './draw/render.ts';
import { readRecord } from './reload.ts';
import { rememberTyped } from '#core/page/typed-lines.ts';

/** The sections on screen that show any of what changed. */
function cardsWith(changed: Set<string>): string[] {
  return sectionsShown().filter((section) => touches(changed, SECTION_REGISTRY[section]?.tables ?? []));
}

/** Those that had nothing to show, and may have now. */
function emptyWith(changed: Set<string>): string[] {
  return Object.keys(on._edEmptyCards).filter((type) => {
    const { loadEntity, tables = [] } = SECTION_REGISTRY[type] ?? {};
    return on._edEmptyCards[type] && loadEntity && touches(changed, tables);
  });
}

export function showsAnyOf(changed: Set<string>): boolean {
  return touches(changed, [on._entityDetailState?.type ?? '']) || cardsWith(changed).length > 0;
}

/** Shows how another window arranged the cards: an edit here, which stores the whole layout, must not undo it. */
async function showArrangement(state: PageState): Promise<void> {
  if (isUnsaved() || document.querySelector('.card:is(.held, .sizing)')) return;
  const layout = await on.loadEntityLayout(state.type, state.scope || baseScope);
  _lmEnsurePages(layout);
  if (on._entityDetailState === state && JSON.stringify(layout) !== JSON.stringify(state.layout)) await on._entityDetailRefresh();
}

/** The open record was written: where only fields changed that a card shows alone, that card is drawn anew, else the page. */
async function showRecord(state: PageState, others: string[]): Promise<void> {
  const owners = Object.values(SECTION_REGISTRY).filter(
    ({ recordFields, type }) => recordFields && state.mountEl?.querySelector(`[data-edkey="${type}"]`),
  );
  const record = owners.length ? await readRecord(state.type, state.id) : undefined;
  if (!record) return on._entityReloadRecord();
  if (on._entityDetailState !== state) return;
  const before = state.record;
  const fields = new Set([...Object.keys(before), ...Object.keys(record)]);
  const changed = [...fields].filter((field) => field !== 'updatedAt' && JSON.stringify(before[field]) !== JSON.stringify(record[field]));
  const cards = changed.map((field) => owners.find(({ recordFields }) => recordFields!.includes(field))?.type ?? '');
  state.record = record;
  if (!cards.length || cards.includes('')) await on._entityDetailRefresh();
  else await on._zvCardRefresh([...new Set([...cards, ...others])]);
}

async function drawCards(changed: Set<string>): Promise<void> {
  const news = [...cardsWith(changed), ...emptyWith(changed)];
  if (news.length) await on._zvCardRefresh(news);
}

/** What the head tells beside the record's own fields: the last contact, and what its deals come to. */
const inHead = ['opportunity', 'activity', 'note', 'email'];

/** Shows what changed on the open record: all of it when the record itself did, else the cards that show such records. */
async function showNews(changed: Set<string>): Promise<void> {
  const state = on._entityDetailState;
  if (!state?.mountEl || shownPanel() !== hostPanel) return;
  const typeAgain = rememberTyped(state.mountEl);
  // The head is the record's own, also over a shared view.
  const shown = on._edOwnedReturn ?? state;
  if (touches(changed, inHead)) void takeSignals(shown, _zvEntitySignals(shown.type, shown.id));
  await drawNews(state, changed);
  if (on._entityDetailState?.id === state.id) typeAgain();
}

async function drawNews(state: PageState, changed: Set<string>): Promise<void> {
  if (touches(changed, [state.type]) && !on._edInlineEdit) return showRecord(state, [...cardsWith(changed), ...emptyWith(changed)]);
  if (state.layout && changed.has('entity_def')) await showArrangement(state);
  if (on._edInlineEdit) return;
  if (changed.has('prospect_room') && !underWay && (await hasOtherZones(state)) && on._entityDetailState === state)
    return on._entityDetailRefresh();
  await drawCards(changed);
}

/** Shows on the record's own page what was written while a shared view stood before it. */
export function _edShowMissed(): void {
  const state = on._entityDetailState;
  if (!state?.missed) return;
  const { missed } = state;
  delete state.missed;
  void showNews(missed);
}

/** Cards that had asked before the change and draw after it would show what was. */
async function showAgain(changed: Set<string>, drawn: Promise<void>): Promise<void> {
  await drawn.catch(() => {});
  if (shownPanel() === hostPanel && !on._edInlineEdit) await drawCards(changed);
}

wrap('_fmNews', 'record page', (before) => (types) => {
  before(types);
  if (types.has(on._entityDetailState?.type ?? '') && !on._zvDataBusy()) void on._entityDetailRefresh();
});

wrap('_zvDataApply', 'record page', (before) => (changed) => {
  before(changed);
  if (underWay) void showAgain(changed, underWay);
  const behind = on._edOwnedReturn;
  if (behind) behind.missed = new Set([...(behind.missed ?? []), ...changed]);
  void showNews(changed);
});

import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import {
  pinCard,
  pinnedCards,
  queryMetric,
  removeCards,
  replaceCards,
  setCardData,
  type CardData,
  type HomeCard,
} from '../../shared/cards.ts';

const refreshMs = 5 * 60_000;
const followMs = 2000;

type Change = (card: HomeCard, cards: HomeCard[]) => unknown;

type Changed = { error?: string; missing?: true };

async function changeNow(id: string, change: Change): Promise<Changed> {
  const read = await ask(pinnedCards, {});
  if (!read.ok) return read;
  const card = read.cards.find((one) => one.id === id);
  if (!card) return { missing: true };
  change(card, read.cards);
  const written = await ask(replaceCards, { cards: read.cards });
  return written.ok ? {} : written;
}

let before: Promise<unknown> = Promise.resolve();

/**
 * Reads the list afresh, changes it and writes it back, one change after another: else each would undo the one beside it.
 * Gives why that failed, or `missing` for a card that is not in it.
 */
export function changeCard(id: string, change: Change): Promise<Changed> {
  const changed = before.then(() => changeNow(id, change));
  before = changed.catch(() => {});
  return changed;
}

async function changeAndDraw(id: string, change: Change): Promise<void> {
  await changeCard(id, change);
  await on._dashLoadPinned();
}

export async function _dashSaveCardData(id: string, fields: CardData): Promise<void> {
  await changeCard(id, (card) => (card.data = { ...card.data, ...fields }));
}

export async function _dashUpdateCardData(id: string, fields: CardData): Promise<void> {
  await _dashSaveCardData(id, fields);
  await on._dashLoadPinned();
}

export async function _dashSaveCardTitle(id: string, title: string): Promise<void> {
  await changeCard(id, (card) => (card.title = title));
}

/** Puts a card that was removed back before the next of those that it stood before. */
export async function _dpPutBack(removed: HomeCard, later: string[]): Promise<void> {
  if (!(await on._dashPinCard(removed)) || !later.length) return;
  await changeAndDraw(removed.id, (card, cards) => {
    cards.splice(cards.indexOf(card), 1);
    const next = later.find((one) => cards.some(({ id }) => id === one));
    const at = cards.findIndex(({ id }) => id === next);
    cards.splice(at < 0 ? cards.length : at, 0, card);
  });
}

/** Its text goes with it, so one press brings it back. */
export async function _dpRemoveCard(id: string): Promise<void> {
  let removed: HomeCard | undefined;
  let later: string[] = [];
  const { error } = await changeCard(id, (card, cards) => {
    later = cards.slice(cards.indexOf(card) + 1).map((one) => one.id);
    [removed] = cards.splice(cards.indexOf(card), 1);
  });
  await on._dashLoadPinned();
  if (error || !removed) return;
  const undo = { actionLabel: 'Undo', onclickJs: call('_dpPutBack', removed, later) };
  showToast({ kind: 'info', id: `card-removed-${id}`, title: `${removed.title || 'The card'} was removed`, ...undo });
}

export function _dashMoveCardToZone(id: string, zone: string): Promise<void> {
  return changeAndDraw(id, (card) => (card.zone = zone));
}

/** The first card takes the place of the second, in that one's zone. */
export function _dashReorderSaved(srcId: string, destId: string): Promise<void> {
  return changeAndDraw(srcId, (card, cards) => {
    const to = cards.findIndex(({ id }) => id === destId);
    if (to < 0) return;
    card.zone = cards[to]?.zone ?? 'dashboard';
    delete card.cardSlot;
    cards.splice(to, 0, ...cards.splice(cards.indexOf(card), 1));
  });
}

export function _dashToggleSpan(id: string): Promise<void> {
  return changeAndDraw(id, (card) => (card.span = (card.span ?? 2) === 2 ? 1 : 2));
}

/** False, after saying why, when the card was not kept. */
export async function _dashPinCard(card: HomeCard): Promise<boolean> {
  const pinned = await ask(pinCard, { createdAt: new Date().toISOString(), ...card });
  if (pinned.ok) await on._dashLoadPinned();
  else showToast({ kind: 'error', title: 'The card was not pinned', msg: pinned.error });
  return pinned.ok;
}

export async function _dashClearAll(): Promise<void> {
  if (!(await showConfirm('Remove every card from the dashboard?', ['Notes on cards go with them.'], 'Remove all'))) return;
  const removed = await ask(removeCards, {});
  if (!removed.ok) showToast({ kind: 'error', title: 'The cards were not removed', msg: removed.error });
  await on._dashLoadPinned();
}

/** Asks every metric anew. A card whose query fails keeps its value. */
export async function _dashRefreshCards(): Promise<void> {
  const read = await ask(pinnedCards, {});
  if (!read.ok || !read.cards.length) return;
  const data: { [id: string]: CardData } = {};
  for (const { id, metric, period = 'all', data: before } of read.cards) {
    const value = metric && (await ask(queryMetric, { metric, period }));
    if (value && value.ok && JSON.stringify(value.data) !== JSON.stringify(before)) data[id] = value.data;
  }
  if (Object.keys(data).length) await ask(setCardData, { data });
  await on._dashLoadPinned();
}

function refreshInView(): void {
  if (!document.hidden && document.getElementById('dashCenter')?.checkVisibility()) void on._dashRefreshCards();
}

let timer: ReturnType<typeof setInterval> | undefined;

/** Refreshes now, and then for as long as the page is in view. */
export function _dashStartAutoRefresh(): Promise<void> {
  if (!timer) document.addEventListener('visibilitychange', refreshInView);
  timer ??= setInterval(refreshInView, refreshMs);
  return on._dashRefreshCards();
}

let soon: ReturnType<typeof setTimeout> | undefined;

/** The figures follow what is written; an import must not have the book counted for each of its rows. */
export function _dashFollowBook(): void {
  soon ??= setTimeout(() => {
    soon = undefined;
    refreshInView();
  }, followMs);
}

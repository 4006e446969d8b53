import { ask } from '#core/page/ask.ts';
import { isTypedIn } from '#core/page/changed-fields.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { isIcon } from '#core/page/icons/icon.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { openMenu, type MenuEntry, type MenuItem } from '#core/page/kit/menu.ts';
import { empty, tryAgain } from '#core/page/kit/waiting.ts';
import { newId } from '#core/shared/records.ts';
import { metrics, pinnedCards, type HomeCard } from '../../shared/cards.ts';
import { _dashCardStore, _dpCardLink, followLink } from './actions.ts';
import { fillBody } from './bodies.ts';

/** The card that is being dragged. */
let _dashDragId = '';

const isLocked = (inside: Element): boolean => inside.closest('[data-locked="1"]') !== null;

function setDragged(id: string): void {
  _dashDragId = id;
  document.getElementById('dashCenter')?.classList.toggle('moving-card', Boolean(id));
}

function acceptDrops(place: HTMLElement, dropped: (id: string) => unknown): void {
  place.ondragover = (drag) => {
    if (!_dashDragId) return;
    drag.preventDefault();
    drag.stopPropagation();
    place.classList.add('takes-card');
  };
  place.ondragleave = ({ relatedTarget }) => place.contains(relatedTarget as Node | null) || place.classList.remove('takes-card');
  place.ondrop = (drop) => {
    if (!_dashDragId) return;
    drop.preventDefault();
    drop.stopPropagation();
    for (const outlined of document.querySelectorAll('.takes-card')) outlined.classList.remove('takes-card');
    dropped(_dashDragId);
    setDragged('');
  };
}

export function _dpWireDropTargets(): void {
  for (const list of document.querySelectorAll<HTMLElement>('#dashCenter [data-zone^="dashboard"]'))
    acceptDrops(list.closest<HTMLElement>('.dash-panel') ?? list, (id) => on._dashMoveCardToZone(id, list.dataset['zone'] ?? ''));
}

/** A card's frame; one that is not pinned yet offers only that. */
export function _dashBuildCard(card: HomeCard, isPinned = true): HTMLElement {
  const { id, title = '', span = 2 } = card;
  const leads = _dpCardLink(card) !== undefined;
  const control = isPinned
    ? iconButton({ label: `Options of ${title || 'this card'}`, icon: 'more', small: true, press: call('_dashCardMenu', element, id) })
    : iconButton({ label: 'Pin to the dashboard', icon: 'pin', small: true, press: call('_dashPinShown', element, id) });
  const holder = document.createElement('template');
  holder.innerHTML =
    html`<article${attributes({ class: 'dash-card', 'data-card-id': id, 'data-span': span, 'data-leads': leads, tabindex: leads ? 0 : undefined })}>
    <h3${attributes({ id: `dcht-${id}`, class: 'cut', hidden: !title })}>${title.toUpperCase()}</h3>${control}<div class="dc-body"></div>
  </article>`.text;
  const made = holder.content.firstElementChild as HTMLElement;
  made.onclick = ({ target }) => (target as Element).closest('button, a, input, form') ?? followLink(card);
  made.onkeydown = ({ key, target }) => void (key === 'Enter' && target === made && followLink(card));
  if (!isPinned) return made;
  made.draggable = true;
  made.ondragstart = (drag) => (isLocked(made) ? drag.preventDefault() : setDragged(id));
  made.ondragend = () => setDragged('');
  acceptDrops(made, (dragged) => dragged !== id && on._dashReorderSaved(dragged, id));
  return made;
}

/** What each element was drawn from. */
const drawnFrom = new WeakMap<Element, string>();

/** A card that has not changed, or in which something is being typed, stays the element that it is. */
function elementFor(card: HomeCard, isPinned: boolean): HTMLElement {
  const known = document.querySelector<HTMLElement>(`[data-zone] > [data-card-id="${CSS.escape(card.id)}"]`);
  const isEdited = known && (known.querySelector('h3 input, .dc-config') !== null || isTypedIn(known));
  const stays = known && (isEdited || drawnFrom.get(known) === JSON.stringify(card));
  const shown = stays ? known : _dashBuildCard(card, isPinned);
  if (!stays) drawnFrom.set(shown, JSON.stringify(card));
  _dashCardStore.set(card.id, card);
  void fillBody(shown.querySelector('.dc-body')!, card);
  return shown;
}

/** Cards with a slot stand in it, the others fill the places between in their order. */
function inOrder(cards: readonly HomeCard[]): HomeCard[] {
  const ordered = cards.filter(({ cardSlot }) => !cardSlot);
  const slotted = cards.filter(({ cardSlot }) => cardSlot).toSorted((a, b) => (a.cardSlot ?? 0) - (b.cardSlot ?? 0));
  for (const card of slotted) ordered.splice((card.cardSlot ?? 1) - 1, 0, card);
  return ordered;
}

let latestRead = 0;

/** Without this line the cards would seem to be gone. */
function sayUnread(): void {
  const pinned = document.querySelector('#dashCenter [data-zone="dashboard-right"]');
  if (document.querySelector('[data-zone] > [data-card-id]') || !pinned) return;
  pinned.innerHTML = empty({ text: 'Your cards could not be read.', action: tryAgain(call('_dashLoadPinned')), alert: true }).text;
}

/** Draws the pinned cards as the server holds them; a failed read leaves those that show. */
export async function _dashLoadPinned(): Promise<void> {
  const turn = ++latestRead;
  const read = await ask(pinnedCards, {});
  if (turn !== latestRead) return;
  if (!read.ok) return sayUnread();
  const lists = [...document.querySelectorAll<HTMLElement>('#dashCenter [data-zone^="dashboard"]')];
  const zoneOf = ({ zone }: HomeCard): string | undefined => (lists.some(({ dataset }) => dataset['zone'] === zone) ? zone : 'dashboard');
  for (const list of lists) {
    const wanted = inOrder(read.cards.filter((card) => zoneOf(card) === list.dataset['zone'])).map((card) => elementFor(card, true));
    // An element that is moved loses the focus, so only those move that must.
    for (const old of Array.from(list.children)) if (!wanted.includes(old as HTMLElement)) old.remove();
    for (const [at, card] of wanted.entries()) if (list.children[at] !== card) list.insertBefore(card, list.children[at] ?? null);
  }
  _dpWireDropTargets();
}

/** Shows the cards of an answer under the conversation. */
export function _dashShowCards(cards: readonly HomeCard[]): void {
  document.getElementById('dashCardRow')?.append(...cards.map((card) => elementFor(card, false)));
}

export async function _dashPinShown(control: HTMLElement, id: string): Promise<void> {
  const card = _dashCardStore.get(id);
  if (card && (await on._dashPinCard({ zone: 'dashboard-right', ...card }))) control.closest('.dash-card')?.remove();
}

const places = { dashboard: 'the middle', 'dashboard-left': 'the left panel', 'dashboard-right': 'the right panel' };

/** The places that a card can go to without being dragged. */
function waysToMove(control: HTMLElement, id: string): MenuItem[] {
  const made = control.closest('.dash-card');
  const beside = (label: string, icon: 'arrowup' | 'arrowdown', other?: Element | null): MenuItem => {
    const to = other instanceof HTMLElement && other.dataset['cardId'];
    return { label, icon, disabled: !to, run: () => to && on._dashReorderSaved(id, to) };
  };
  const here = made?.closest<HTMLElement>('[data-zone]')?.dataset['zone'];
  return [
    beside('Move up', 'arrowup', made?.previousElementSibling),
    beside('Move down', 'arrowdown', made?.nextElementSibling),
    ...Object.entries(places)
      .filter(([zone]) => zone !== here)
      .map(([zone, words]) => ({ label: `Move to ${words}`, run: () => on._dashMoveCardToZone(id, zone) })),
  ];
}

export function _dashCardMenu(control: HTMLElement, id: string): void {
  const { cardType, data, span = 2 } = _dashCardStore.get(id) ?? {};
  const hasAddress = cardType === 'feed' || (cardType === 'action' && data?.action !== 'nav');
  const entries: (MenuItem | false)[] = [
    { label: 'Rename', icon: 'type', run: () => on._dashEditTitle(id) },
    { label: 'Edit…', icon: 'pencil', run: () => on._dashOpenEdit(id) },
    hasAddress && { label: 'Set the address', icon: 'link', run: () => on._dashConfigCard(id) },
    !control.closest('.dash-panel') && {
      label: span === 2 ? 'Make narrow' : 'Normal width',
      icon: 'columns',
      run: () => on._dashToggleSpan(id),
    },
    ...(isLocked(control) ? [] : waysToMove(control, id)),
    !isLocked(control) && { label: 'Remove', icon: 'trash', run: () => on._dpRemoveCard(id) },
  ];
  openMenu(
    control,
    entries.filter((entry) => entry !== false),
    'Card',
  );
}

/** What a feature offers for the home page; `panel` is its form for a side panel. */
interface CatalogEntry {
  label: string;
  icon?: string;
  panel?: { kind: string; nav?: string; label?: string; icon?: string };
}

/** A hook that each feature chains onto the one before. */
function extraEntries(): CatalogEntry[] {
  return (window as { _dashCatalogExtra?(): CatalogEntry[] })._dashCatalogExtra?.() ?? [];
}

/** Offers the cards that a zone can take. */
export function _dpAddMenu(control: HTMLElement, zone: string): void {
  const offer = (title: string, mark: string | undefined, card: Omit<HomeCard, 'id'>): MenuItem => ({
    label: title,
    icon: isIcon(mark) ? mark : 'next',
    async run() {
      const id = newId('card');
      if (!(await on._dashPinCard({ id, title, zone, span: 2, data: {}, ...card }))) return;
      if (card.metric) await on._dashRefreshCards();
      else if (card.cardType === 'feed' || card.data?.action === 'url') on._dashConfigCard(id);
      else if (card.data?.nav === '') on._dashOpenEdit(id);
    },
  });
  const buttons = extraEntries().flatMap(({ label, icon, panel }) =>
    panel?.kind === 'navbtn' && panel.nav ? { title: panel.label ?? label, mark: panel.icon ?? icon, nav: panel.nav } : [],
  );
  // Two widgets may have the same button to their page.
  const ofFeatures = [...new Map(buttons.map((one) => [one.title, one])).values()].map(({ title, mark, nav }) =>
    offer(title, mark, { cardType: 'action', data: { action: 'nav', nav } }),
  );
  const entries: MenuEntry[] = [
    { label: 'Note', icon: 'note', run: () => on._dashShowNoteInput(zone) },
    offer('Quote of the day', 'quote', { cardType: 'quote' }),
    offer('Weather', 'cloud', { cardType: 'weather' }),
    offer('Feed', 'news', { cardType: 'feed' }),
    offer('Shared updates', 'share', { cardType: 'shared_updates', link: 'shared-accounts' }),
    offer('Room chat', 'message', { cardType: 'room_chat' }),
    { heading: 'Figures' },
    ...Object.entries(metrics).map(([metric, { label, cardType }]) =>
      offer(label, cardType === 'stat' ? 'hash' : 'chart', { cardType, metric }),
    ),
    { heading: 'Shortcuts' },
    offer('Web address', 'link', { cardType: 'action', data: { action: 'url' } }),
    offer('Page of the app', 'grid', { cardType: 'action', data: { action: 'nav', nav: '' } }),
    offer('New deal', 'dollar', { cardType: 'action', data: { action: 'create_opportunity', text: 'Create' } }),
    ...ofFeatures,
  ];
  openMenu(control, entries, 'Add a card');
}

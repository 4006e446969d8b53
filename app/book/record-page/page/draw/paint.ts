import { rememberFocus } from '#core/page/focus-again.ts';
import { on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { fillRows } from '#core/page/late-rows.ts';
import { rememberFolds } from '#core/page/open-folds.ts';
import { withoutNumbers } from '#core/page/rewrite.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { keepTab } from './group-card.ts';

interface Written {
  card: string;
  body: string;
}
/** What each card on screen was written as, before anybody typed, scrolled or folded anything in it. */
const written = new WeakMap<Element, Written>();

document.addEventListener('late-rows', ({ target }) => {
  const card = target instanceof Element && target.closest('.card[data-edkey]');
  const was = card && written.get(card);
  if (was) was.body = bodyOf(card)?.innerHTML ?? '';
});

/** Cards that stayed as they were because somebody typed in them, though the record says something new. */
const behind = new WeakSet<Element>();

export function isBehind(card: Element | null): boolean {
  return card !== null && behind.has(card);
}

function bodyOf(card: Element): HTMLElement | null {
  return card.querySelector<HTMLElement>(':scope > [data-cardbody]');
}

function remember(card: Element, text: string): void {
  written.set(card, { card: text, body: bodyOf(card)?.innerHTML ?? '' });
}

/** Whether two drawings of a card were written alike. */
export function looksLike(old: Element, fresh: Element): boolean {
  return written.has(old) && written.get(old)?.card === written.get(fresh)?.card;
}

/** Somebody types in it, as a form, in a form within it or in one field: what changes meanwhile waits until they are done. */
function isTypedIn(card: HTMLElement, fresh: HTMLElement): boolean {
  const isSameForm = fresh.dataset['form'] !== undefined && card.dataset['form'] === fresh.dataset['form'];
  return isSameForm || card.querySelector('.editing') !== null || card.contains(on._zvInlineActive?.cell ?? null);
}

function isTicked(card: Element): boolean {
  return [...card.querySelectorAll<HTMLInputElement>('input[type=checkbox], input[type=radio]')].some(
    (box) => box.checked !== box.defaultChecked,
  );
}

/**
 * Whether a card on screen can stay where `text` is to stand. What somebody else changed in it, or a tick that the
 * record doesn't have, is drawn anew; text that is being typed is not.
 */
function canStay(card: HTMLElement, fresh: HTMLElement, text: string): boolean {
  if (isTypedIn(card, fresh)) return true;
  const was = written.get(card);
  const hasAfterwork = SECTION_REGISTRY[card.dataset['edkey'] ?? '']?.afterRender !== undefined;
  if (was?.card !== text || hasAfterwork || bodyOf(card)?.innerHTML !== was.body) return false;
  return !isTicked(card);
}

/** The form that somebody types in, where its card was moved to another page meanwhile. */
function movedForm(before: ReadonlyMap<string, HTMLElement>, fresh: HTMLElement): HTMLElement | undefined {
  const isOpen = ({ classList }: HTMLElement): boolean => classList.contains('editing');
  const form = isOpen(fresh) && [...before.values()].find((old) => isOpen(old) && old.dataset['edkey'] === fresh.dataset['edkey']);
  if (form) form.style.cssText = fresh.style.cssText;
  return form || undefined;
}

function cardsIn(root: ParentNode): Map<string, HTMLElement> {
  const cards = root.querySelectorAll<HTMLElement>('.card[data-edkey]');
  return new Map(
    [...cards].map((card) => [`${card.closest<HTMLElement>('.edGridPage')?.dataset['edpageid'] ?? ''} ${card.dataset['edkey']}`, card]),
  );
}

/** What was ever scrolled. To ask each element where it stands would lay out all that is out of view. */
const scrolled = new Set<Element>();
document.addEventListener('scroll', ({ target }) => target instanceof Element && scrolled.add(target), { capture: true, passive: true });

/** What to do once the new drawing stands, so that a card is scrolled as it was. */
function scrollAgain(old: HTMLElement, fresh: HTMLElement): () => void {
  if (old === fresh) {
    const tops = [...scrolled].filter((one) => old.contains(one)).map((one): [Element, number] => [one, one.scrollTop]);
    return () => tops.forEach(([one, top]) => (one.scrollTop = top));
  }
  const body = bodyOf(fresh);
  const top = bodyOf(old)?.scrollTop ?? 0;
  return () => {
    if (!body || !top) return;
    fillRows(body);
    body.scrollTop = top;
  };
}

function parse(content: Html, dress: (page: HTMLElement) => void): HTMLElement {
  const holder = document.createElement('div');
  holder.innerHTML = content.text;
  dress(holder);
  return holder;
}

/** Writes one card in the place of its last drawing, and touches no other. False when that can stay. */
export function paintCard(old: HTMLElement, content: Html, dress: (page: HTMLElement) => void): boolean {
  const fresh = parse(content, dress).firstElementChild as HTMLElement;
  const card = withoutNumbers(fresh.outerHTML);
  if (written.get(old)?.card === card || isTypedIn(old, fresh)) return false;
  remember(fresh, card);
  rememberFolds(old)(fresh);
  keepTab(old, fresh);
  const focusAgain = rememberFocus();
  old.replaceWith(fresh);
  if (fresh.parentElement) focusAgain(fresh.parentElement);
  return true;
}

/**
 * Writes a record's page, or one of its sheets, into its place. A card that would look the same keeps its element. Gives the keys of the new ones.
 * Everything is put in order before it enters the page, so that the browser lays it out once: `dress` adds what belongs to
 * the drawing, `finish` what depends on the cards that stayed.
 */
export function paint(
  mount: HTMLElement,
  content: Html,
  dress: (page: HTMLElement) => void,
  finish?: (page: HTMLElement) => void,
): Set<string> {
  const before = cardsIn(mount);
  const scrollTop = before.size ? mount.scrollTop : 0;
  const focusAgain = rememberFocus();
  for (const one of scrolled) if (!one.isConnected) scrolled.delete(one);
  const holder = parse(content, dress);
  const drawn = new Set<string>();
  const after: (() => void)[] = [];
  for (const [place, fresh] of cardsIn(holder)) {
    const card = withoutNumbers(fresh.outerHTML);
    const old = before.get(place) ?? movedForm(before, fresh);
    const stays = old !== undefined && canStay(old, fresh, card);
    if (old) after.push(scrollAgain(old, stays ? old : fresh));
    if (stays) {
      if (written.get(old)?.card !== card) behind.add(old);
      fresh.replaceWith(old);
      continue;
    }
    drawn.add(fresh.dataset['edkey'] ?? '');
    remember(fresh, card);
    if (!old) continue;
    rememberFolds(old)(fresh);
    keepTab(old, fresh);
  }
  finish?.(holder);
  mount.replaceChildren(...holder.childNodes);
  if (scrollTop) mount.scrollTop = scrollTop;
  for (const step of after) step();
  focusAgain(mount);
  return drawn;
}

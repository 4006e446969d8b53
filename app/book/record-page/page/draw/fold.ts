import { keep, kept } from '#core/page/kept.ts';
import { measure } from './pages.ts';

/** What this reader folded (true) and opened (false), by fold key; the layout only says how a card starts. */
export let _cdcFold: { [foldKey: string]: boolean } | undefined;
const storedUnder = 'zv_card_fold';

export function _cdcFoldRead(): { [foldKey: string]: boolean } {
  try {
    const stored: unknown = JSON.parse(kept(storedUnder) ?? '{}');
    return stored && typeof stored === 'object' ? (stored as { [foldKey: string]: boolean }) : {};
  } catch {
    return {};
  }
}

export function isFolded(foldKey: string, atFirst = false): boolean {
  _cdcFold ??= _cdcFoldRead();
  return _cdcFold[foldKey] ?? atFirst;
}

export const foldLooks = {
  folded: { sign: '▸', tip: 'Unfold this card' },
  open: { sign: '▾', tip: 'Fold this card' },
} as const;

/** Folds the card around a button down to its head, or opens it. Its whole style changes at once, so it keeps its cell. */
export function _cdcFoldToggle(btn: HTMLElement): void {
  const card = btn.closest<HTMLElement>('.card');
  if (!card) return;
  const { foldkey, folded, stylefold, styleopen } = card.dataset;
  const fold = folded !== '1';
  if (foldkey) {
    // Another window may have folded cards since.
    _cdcFold = { ..._cdcFold, ..._cdcFoldRead(), [foldkey]: fold };
    keep(storedUnder, JSON.stringify(_cdcFold));
  }
  card.dataset['folded'] = fold ? '1' : '0';
  const style = fold ? stylefold : styleopen;
  if (style !== undefined) card.setAttribute('style', style);
  const body = card.querySelector<HTMLElement>('[data-cardbody]');
  if (body) body.hidden = fold;
  const { sign, tip } = foldLooks[fold ? 'folded' : 'open'];
  btn.textContent = sign;
  btn.title = tip;
  btn.ariaLabel = tip;
  btn.ariaExpanded = String(!fold);
  // What was folded as the page was drawn could not be measured then.
  if (!fold && card.parentElement) measure(card.parentElement);
}

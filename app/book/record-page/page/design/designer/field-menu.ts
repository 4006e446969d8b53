import { on } from '#core/page/handlers.ts';
import { type MenuEntry, openMenu } from '#core/page/kit/menu.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import { isKey, mostStats, nudge, nudgeGroup, putInGroup, putOnTop, takeDown, takeOut, widen } from '../edits.ts';
import { _clGuessSpan } from '../themes.ts';
import { redraw } from './screen.ts';

/** Changes the arrangement and draws it; the field that was worked on keeps the focus. */
export function change(key: string, edit: (design: CardDesign) => unknown): void {
  const design = on._clS?.L;
  if (!design) return;
  const isDone = edit(design) !== false;
  if (!isDone) on.showToast({ kind: 'info', title: 'Four is the limit up there', msg: 'Take one down first.' });
  redraw(key);
}

/** Puts a field at the end of a group, or in front of `at`. */
export function toGroup(design: CardDesign, key: string, group: number, at: number = design.groups[group]?.fields.length ?? 0): void {
  putInGroup(design, key, { group, at }, _clGuessSpan(key, on._clS?.fieldTypes[key]));
}

function topEntry(key: string): MenuEntry {
  const { hero } = on._clS!.L;
  const isUp = hero.some(isKey(key));
  if (isUp) return { label: 'Take down from the top', icon: 'arrowdown', run: () => change(key, (design) => takeDown(design, key)) };
  return {
    label: 'Show at the top',
    icon: 'arrowup',
    disabled: hero.length >= mostStats,
    run: () => change(key, (design) => putOnTop(design, key)),
  };
}

function groupEntries(key: string): MenuEntry[] {
  const { groups } = on._clS!.L;
  return groups.map(({ label }, at) => ({
    label: label || `Group ${at + 1}`,
    run: () => change(key, (design) => toGroup(design, key, at)),
  }));
}

/** What can be done with a field in a group. */
export function _clFieldMenu(pressed: Element, key: string): void {
  openMenu(
    pressed,
    [
      { label: 'Wider', icon: 'plus', hint: '⇧→', run: () => change(key, (design) => widen(design, key, (span) => span + 1)) },
      { label: 'Narrower', icon: 'minus', hint: '⇧←', run: () => change(key, (design) => widen(design, key, (span) => span - 1)) },
      { label: 'Whole line', icon: 'expand', run: () => change(key, (design) => widen(design, key, () => 12)) },
      'line',
      topEntry(key),
      { label: 'Move to', icon: 'move', items: groupEntries(key) },
      { label: 'Take out of its group', icon: 'close', hint: '⌫', run: () => change(key, (design) => takeOut(design, key)) },
    ],
    'Field',
  );
}

/** Where a field that stands nowhere yet, or among the stats, may go. */
export function _clPlaceMenu(pressed: Element, key: string): void {
  openMenu(pressed, [topEntry(key), 'line', { heading: 'Into a group' }, ...groupEntries(key)], 'Field');
}

/** Arrows move a field in the card; with Shift they change its width. */
export function _clFieldKey(press: KeyboardEvent, key: string): void {
  if (press.target !== press.currentTarget) return;
  const by = press.key === 'ArrowRight' || press.key === 'ArrowDown' ? 1 : -1;
  const edits: { readonly [key: string]: (design: CardDesign) => unknown } = {
    ArrowLeft: (design) => (press.shiftKey ? widen(design, key, (span) => span - 1) : nudge(design, key, by)),
    ArrowRight: (design) => (press.shiftKey ? widen(design, key, (span) => span + 1) : nudge(design, key, by)),
    ArrowUp: (design) => nudgeGroup(design, key, by),
    ArrowDown: (design) => nudgeGroup(design, key, by),
    Delete: (design) => void takeOut(design, key),
    Backspace: (design) => void takeOut(design, key),
  };
  const edit = Object.hasOwn(edits, press.key) ? edits[press.key] : undefined;
  if (edit) change(key, edit);
  else if (press.key === 'Enter' || press.key === ' ') _clFieldMenu(press.currentTarget as Element, key);
  else return;
  press.preventDefault();
}

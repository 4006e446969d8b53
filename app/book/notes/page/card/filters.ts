import { on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { fillRows } from '#core/page/late-rows.ts';

const keptUnder = 'zovira_notes_showai';

/** Whether AI summaries show; one choice for every notes card. */
export let _zvNotesShowAi: boolean = kept(keptUnder) === '1';

function cardOf(control: Element): HTMLElement | null {
  return control.closest<HTMLElement>('[data-ntwrap]');
}

function fits({ nteam, ntai, ntkind }: DOMStringMap, view: string, kind: string): boolean {
  const isTeam = nteam === '1';
  return (view === 'all' || isTeam === (view === 'team')) && (_zvNotesShowAi || ntai !== '1') && (!kind || ntkind === kind);
}

/** Only the first row of a day names it, and only a month with rows has a heading. */
function head(wrap: Element): void {
  let day = '';
  let month: HTMLElement | undefined;
  for (const one of wrap.querySelectorAll<HTMLElement>('[data-ntmonth], [data-ntrow]')) {
    if (one.dataset['ntmonth'] !== undefined) {
      month = one;
      one.hidden = true;
    } else if (!one.hidden) {
      if (month) month.hidden = false;
      one.firstElementChild?.classList.toggle('same', one.dataset['day'] === day);
      day = one.dataset['day'] ?? '';
    }
  }
}

/** The one place that shows and hides rows: it reads what the filters were set to from the card itself. */
export function _zvNotesApplyFilters(wrap: HTMLElement | null): void {
  if (!wrap) return;
  const { ntview = 'all', ntkindsel = '' } = wrap.dataset;
  const rows = [...wrap.querySelectorAll<HTMLElement>('[data-ntrow]')];
  for (const row of rows) row.hidden = !fits(row.dataset, ntview, ntkindsel);
  const none = wrap.querySelector<HTMLElement>('[data-ntnone]');
  if (none) none.hidden = !rows.length || rows.some((row) => !row.hidden);
  head(wrap);
}

// Before anybody else takes note of how the card looks with them.
document.addEventListener('late-rows', ({ target }) => _zvNotesApplyFilters(cardOf(target as Element)), { capture: true });

function light(wrap: Element, attribute: string, chosen: string): void {
  for (const chip of wrap.querySelectorAll<HTMLElement>(`[${attribute}]`)) {
    const isOn = chip.getAttribute(attribute) === chosen;
    chip.classList.toggle('on', isOn);
    chip.ariaPressed = String(isOn);
  }
}

export type View = 'all' | 'mine' | 'team';

export function _zvNotesViewSet(chip: Element, view: View): void {
  const wrap = cardOf(chip);
  if (!wrap) return;
  wrap.dataset['ntview'] = view;
  light(wrap, 'data-ntv', view);
  _zvNotesApplyFilters(wrap);
}

/** Chooses a kind; choosing it again shows every kind. */
export function _zvNotesKindSet(chip: Element, kind: string): void {
  const wrap = cardOf(chip);
  if (!wrap) return;
  const chosen = wrap.dataset['ntkindsel'] === kind ? '' : kind;
  wrap.dataset['ntkindsel'] = chosen;
  light(wrap, 'data-ntkc', chosen);
  _zvNotesApplyFilters(wrap);
}

export function aiLabel(count: number): string {
  return `${count} AI ${count === 1 ? 'summary' : 'summaries'} ${_zvNotesShowAi ? 'shown' : 'hidden'}`;
}

export function _zvNotesAiToggle(chip: HTMLElement): void {
  _zvNotesShowAi = !_zvNotesShowAi;
  keep(keptUnder, _zvNotesShowAi ? '1' : '0');
  _zvNotesApplyFilters(cardOf(chip));
  chip.classList.toggle('on', _zvNotesShowAi);
  chip.ariaPressed = String(_zvNotesShowAi);
  if (chip.lastChild) chip.lastChild.textContent = aiLabel(Number(/\d+/.exec(chip.textContent)?.[0] ?? 0));
}

/** Shows the filters under the card's head, or puts them away with nothing filtered. */
export function _zvNotesFiltersToggle(button: Element): void {
  const card = button.closest('.card');
  const older = card?.querySelector('[data-ntolder]');
  if (older) on._zvNotesShowOlder(older);
  const wrap = card?.querySelector<HTMLElement>('[data-ntwrap]');
  const bar = wrap?.querySelector<HTMLElement>('[data-ntbar]');
  if (!wrap || !bar) return;
  fillRows(wrap);
  bar.hidden = !bar.hidden;
  button.classList.toggle('on', !bar.hidden);
  button.ariaPressed = String(!bar.hidden);
  if (!bar.hidden) return;
  _zvNotesViewSet(bar, 'all');
  _zvNotesKindSet(bar, wrap.dataset['ntkindsel'] ?? '');
}

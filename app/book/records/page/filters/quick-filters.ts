import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { isIcon } from '#core/page/icons/icon.ts';
import { keep, kept } from '#core/page/kept.ts';
import { chip as drawChip } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import type { ColumnFilter } from '../../shared/column-filter.ts';
import { labelOf } from '../../shared/columns.ts';
import { quickFilters, type QuickFilter, type QuickFilters } from '../../shared/quick-filters.ts';
import { _entityRenderOpts } from '../grid/state.ts';
import { viewOf } from '../grid/views.ts';
import { activeFilters } from './active.ts';

type Answer = Pick<QuickFilters, 'chips'> & Partial<QuickFilters> & { ok: boolean };
/** The filter that the user turned on last; `cleared` once they wanted none. */
type Memory = Pick<QuickFilter, 'key' | 'vals' | 'value'> | { cleared: true };

export const _qfCache: { [type: string]: Answer } = {};
const asked = new Map<string, Promise<Answer>>();
const _qfSeen = new Set<string>();
const memoryKey = (type: string): string => `zv_qf_${type}`;

let askedIn = '';
/** Work and life have lists of their own, and so what was counted on one side is none of the other's. */
function forgetOtherMode(): void {
  if (askedIn === on._zvUiMode()) return;
  askedIn = on._zvUiMode();
  asked.clear();
  for (const type of Object.keys(_qfCache)) delete _qfCache[type];
}

/** The quick filters that a type's grid offers, asked for once. */
export function _qfLoad(type: string): Promise<Answer> {
  if (!type) return Promise.resolve({ ok: false, chips: [] });
  forgetOtherMode();
  const known =
    asked.get(type) ??
    ask(quickFilters, { type, mode: on._zvUiMode() }).then((answer) => (_qfCache[type] = answer.ok ? answer : { ok: false, chips: [] }));
  asked.set(type, known);
  return known;
}

/** The records changed, and so what the chips count. One that is on stays on, also when it stands for other values now. */
export async function countAgain(type: string): Promise<void> {
  if (!asked.has(type)) return;
  const answer = await ask(quickFilters, { type, mode: on._zvUiMode() });
  if (!answer.ok) return;
  const lit = new Set(_qfCache[type]?.chips.filter((given) => _qfOn(type, given)).map(({ label }) => label));
  asked.set(type, Promise.resolve((_qfCache[type] = answer)));
  for (const [at, given] of answer.chips.entries()) if (lit.has(given.label) && !_qfOn(type, given)) _qfClick(type, at);
  const container = viewOf(type)?.container;
  if (container) drawQuickFilters(container, type);
}

function sameValues(a: readonly unknown[], b: readonly unknown[]): boolean {
  const [one, other] = [a.map(String).sort(), b.map(String).sort()];
  return one.length === other.length && one.every((value, at) => value === other[at]);
}

/** Whether the chip's column is filtered as the chip would. */
export function _qfOn(type: string, { key, vals, value }: QuickFilter): boolean {
  const filter = _entityRenderOpts[type]?.colFilters?.[key];
  if (filter === undefined) return false;
  if (vals) return typeof filter === 'object' && 'vals' in filter && sameValues(filter.vals, vals);
  const now = typeof filter === 'string' ? filter : 'val' in filter ? filter.val : undefined;
  return now !== undefined && now === String(value);
}

function filterOf({ vals, value, op }: QuickFilter): ColumnFilter {
  return vals ? { vals: [...vals], blanks: false } : { op: op ?? 'eq', val: String(value) };
}

function oneChip(type: string, given: QuickFilter, at: number, total: number): Html {
  const { key, label, n = 0, vals, mine, icon } = given;
  const title = `${n} of ${total} — same filter the ${labelOf(key)} column funnel sets${vals ? `: ${vals.join(', ')}` : ''}`;
  return drawChip({
    label: mine && !isIcon(icon) ? `★ ${label}` : label,
    figure: n,
    ...(mine && isIcon(icon) && { icon }),
    on: _qfOn(type, given),
    press: call('_qfClick', type, at),
    more: { title },
  });
}

/** The row of chips: whose records, and then how far they are. */
export function _qfHtml(type: string, { chips, total = 0 }: Answer): Html {
  return html`${chips.map((given, at) => html`${at > 0 && given.status && !chips[at - 1]?.status && html`<span class="vr"></span>`}${oneChip(type, given, at, total)}`)}`;
}

function remember(type: string, memory: Memory): void {
  keep(memoryKey(type), JSON.stringify(memory));
}

function remembered(type: string): Memory | undefined {
  try {
    return (JSON.parse(kept(memoryKey(type)) ?? 'null') as Memory | null) ?? undefined;
  } catch {
    return undefined;
  }
}

/** No quick filter comes back by itself after the user has cleared a list. */
export function forgetQuickFilter(type: string): void {
  remember(type, { cleared: true });
  _qfSeen.add(type);
}

/** A press sets the chip's filter, the next one takes it away. */
export function _qfClick(type: string, at: number): void {
  const given = _qfCache[type]?.chips[at];
  const change = _entityRenderOpts[type]?.onColFilterChange;
  if (!given || !change) return;
  const { key, vals, value } = given;
  const isOn = _qfOn(type, given);
  remember(type, isOn ? { cleared: true } : { key, ...(vals ? { vals } : { value }) });
  change(key, isOn ? null : filterOf(given));
}

function choose(type: string, { chips, defaultMine }: Answer): QuickFilter | undefined {
  const memory = remembered(type);
  if (!memory) return defaultMine ? chips.find(({ mine }) => mine) : undefined;
  if ('cleared' in memory) return undefined;
  return chips.find(
    ({ key, vals, value }) =>
      key === memory.key && (vals ? sameValues(vals, memory.vals ?? []) : !memory.vals && String(value) === String(memory.value)),
  );
}

/** Lights the chip that the user left on, the first time that a grid shows; tells whether it did. */
export function _qfRestore(type: string, answer: Answer): boolean {
  if (!answer.chips.length || _qfSeen.has(type)) return false;
  _qfSeen.add(type);
  const given = choose(type, answer);
  const { onColFilterChange: change, colFilters = {} } = _entityRenderOpts[type] ?? {};
  // Whoever led here with filters wants to see what they leave.
  if (!given || !change || activeFilters(colFilters).length) return false;
  change(given.key, filterOf(given));
  return true;
}

const roomKey = (type: string): string => `zv_qf_room_${type}`;

const firstTimeMs = 500;

/**
 * How long the list has to wait for its quick filters, in milliseconds: until they are there when one was left on. The
 * first time, it waits a moment, for one may come on by itself; to count them in a large book takes longer than to read its rows.
 * None comes on beside other filters.
 */
export function patienceForQuickFilters(type: string): number {
  if (_qfSeen.has(type) || activeFilters(_entityRenderOpts[type]?.colFilters).length) return 0;
  const memory = remembered(type);
  if (memory && !('cleared' in memory)) return Infinity;
  return kept(roomKey(type)) === null ? firstTimeMs : 0;
}

/** Until the chips are there, their row takes the room that it took the last time; most lists have some. */
export function drawQuickFilters(container: HTMLElement, type: string): void {
  const row = container.querySelector<HTMLElement>('.chips');
  const answer = _qfCache[type];
  if (!row) return;
  if (answer) keep(roomKey(type), answer.chips.length ? 'yes' : '');
  row.hidden = kept(roomKey(type)) === '';
  if (answer) rewrite(row, _qfHtml(type, answer));
}

import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { inTurn } from '#core/page/in-turn.ts';
import { keep, kept } from '#core/page/kept.ts';
import { empty, tryAgain } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { readSlots, setSlots, slotCount, type SlotMap, type SlotWidget } from '../../shared/slots.ts';

/** What the slots of the home page hold. */
export let _dashSlots: SlotMap = {};
/** The same as the server last told it; nothing is saved before it has. */
let stored: SlotMap | undefined;
const slots = inTurn();
/** The kinds that this install has no source for. */
export let absent: readonly string[] = [];

export const indexes: readonly number[] = Array.from({ length: slotCount }, (_, at) => at);
const seededKey = 'zovira_brief_slot_seeded';
const seedOrder = [8, 9, 0, 4, 1, 5, 2, 6, 3, 7, 10, 11];

export const noteSeeded = (): void => keep(seededKey, '1');

/** Once on each computer the brief gets the first free slot, unless it stands in one. */
async function seedBrief(): Promise<void> {
  if (kept(seededKey) === '1' || Object.values(_dashSlots).some((widget) => widget && widget.type === 'brief')) return;
  const free = seedOrder.find((index) => !_dashSlots[index]);
  if (free !== undefined) _dashSlots[free] = { type: 'brief' };
  noteSeeded();
  await _dashSaveSlots();
}

export async function _dashLoadSlots(): Promise<void> {
  const answer = await slots.read(() => ask(readSlots, {}));
  if (answer.ok) {
    stored = answer.slots;
    _dashSlots = structuredClone(stored);
    absent = answer.absent;
    await seedBrief();
  }
  await drawSlots();
  // Widgets that were read before stay.
  if (!stored) sayUnread();
}

/** In the place of the first widget, so that a page that has some does not pass for one that has none. */
function sayUnread(): void {
  document.getElementById(`dashSlot${seedOrder[0]}`)?.classList.remove('free');
  rewriteInto(
    `dashSlot${seedOrder[0]}`,
    empty({ text: 'Your widgets could not be read.', action: tryAgain(call('_dashLoadSlots')), alert: true }),
  );
}

/** Shows the widgets that the server has just put into the slots. */
export function _dashPutSlots(slots: SlotMap): void {
  if (stored) stored = structuredClone(slots);
  _dashSlots = slots;
  void drawSlots();
}

async function drawSlots(): Promise<void> {
  const drawn = indexes.map((index) => on._dashRenderSlot(index));
  _dashApplyBottomRow();
  await Promise.all(drawn);
}

/** Stores the slots that were changed here, and no others: another window may have filled those. */
export async function _dashSaveSlots(): Promise<boolean> {
  const known = stored;
  if (!known) {
    showToast({ kind: 'error', title: 'The slots can’t be changed yet', msg: 'They could not be read. Open the dashboard again.' });
    return false;
  }
  const isChanged = (index: number): boolean => JSON.stringify(_dashSlots[index] || null) !== JSON.stringify(known[index] || null);
  const changes = Object.fromEntries(indexes.filter(isChanged).map((index) => [index, _dashSlots[index] || null]));
  if (!Object.keys(changes).length) return true;
  const answer = await slots.write(() => ask(setSlots, { slots: changes }));
  // What another window has filled meanwhile isn't shown here yet: it would pass for emptied here.
  if (answer.ok) stored = { ...stored, ...structuredClone(changes) };
  else showToast({ kind: 'error', title: 'The slot was not saved', msg: answer.error });
  return answer.ok;
}

/** Puts a widget into a slot, or empties it. One that can't be stored gives its place back. */
export async function fillSlot(index: number, widget: SlotWidget | null): Promise<boolean> {
  const before = _dashSlots[index] ?? null;
  _dashSlots[index] = widget;
  const isSaved = await _dashSaveSlots();
  if (!isSaved) _dashSlots[index] = before;
  void on._dashRenderSlot(index);
  return isSaved;
}

const hiddenKey = 'zovira_dash_bottomrow_hidden';

export function _dashApplyBottomRow(): void {
  const isHidden = kept(hiddenKey) === '1';
  const row = document.getElementById('dashBottomRow');
  if (row) row.hidden = isHidden;
  rewriteInto('dashBottomToggleLabel', html`${isHidden ? 'Show' : 'Hide'} bottom slots`);
  rewriteInto('dashBottomToggleCaret', html`${isHidden ? '▴' : '▾'}`);
}

export function _dashToggleBottomRow(): void {
  keep(hiddenKey, kept(hiddenKey) === '1' ? '0' : '1');
  _dashApplyBottomRow();
}

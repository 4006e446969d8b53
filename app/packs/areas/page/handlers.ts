import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { drawInto, say } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, trusted } from '#core/page/html.ts';
import { tableName } from '#core/shared/records.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { counted } from '#core/shared/counted.ts';
import type { AreaSection } from '#packs/homes/shared/home-records.ts';
import { addAreaPhotos, areaPhotos, draftArea, findAreaPhotos, previewArea, type AreaFields } from '../shared/area-page.ts';
import { photoStrip, undoButton } from './card.ts';
import { _arvDraftUndo, _arvPhList, _arvPhPicks, previewed, unsaved } from './state.ts';

const bodyOf = (id: string): HTMLElement | null => document.getElementById(`arv_${id}`);
const boxesOf = (id: string): HTMLTextAreaElement[] => [...(bodyOf(id)?.querySelectorAll<HTMLTextAreaElement>('[data-arv]') ?? [])];
const keyOf = (box: HTMLElement): AreaSection => box.dataset['arv'] as AreaSection;
const message = (id: string): string => `arvMsg_${id}`;
const fail = (title: string, error: string): string => on.showToast({ kind: 'error', title, msg: error });

const isChanged = (box: HTMLTextAreaElement): boolean => box.value !== box.dataset['stored'];
const textsOf = (boxes: readonly HTMLTextAreaElement[]): AreaFields => Object.fromEntries(boxes.map((box) => [keyOf(box), box.value]));

/** What stands in the boxes and is not saved is kept, and the card is not drawn over it. */
export function _arvTyped(id: string): void {
  const changed = boxesOf(id).filter(isChanged);
  if (changed.length) unsaved.set(id, textsOf(changed));
  else unsaved.delete(id);
  bodyOf(id)?.classList.toggle('editing', changed.length > 0);
}

export const _arvRead = (id: string): AreaFields => textsOf(boxesOf(id));

/** Writes texts into the boxes, or only into those that are empty; gives how many. */
export function _arvFill(id: string, fields: AreaFields, onlyEmpty: boolean): number {
  let filled = 0;
  for (const box of boxesOf(id)) {
    const text = fields[keyOf(box)];
    if (!text || (onlyEmpty && box.value.trim())) continue;
    box.value = text;
    filled += 1;
  }
  if (filled) _arvTyped(id);
  return filled;
}

/** A draft takes a minute or more, in which the user may look at something else. */
function holdDraft(type: string, id: string, before: AreaFields, draft: AreaFields): void {
  _arvDraftUndo.set(id, { ...before, ...unsaved.get(id) });
  unsaved.set(id, { ...unsaved.get(id), ...draft });
  on.showToast({
    kind: 'success',
    title: 'The area’s draft is written',
    msg: 'It waits on the area’s page, and is not saved yet.',
    actionLabel: 'Open it',
    onclickJs: call('_openEntityPage', type, id),
  });
}

export async function _arvDraft(type: string, id: string, pressed: HTMLButtonElement): Promise<void> {
  const before = _arvRead(id);
  say(message(id), '');
  const done = atWork(pressed, 'Reading the county, the map and the encyclopedia…');
  const answer = await ask(draftArea, { id, fields: before });
  done();
  if (!answer.ok) return void fail('Could not draft', answer.error || 'could not draft');
  if (!bodyOf(id)) return holdDraft(type, id, before, answer.draft);
  // What was typed while the draft was written comes back with the undo too. What it leaves alone, the user may go on with.
  const written = Object.entries(_arvRead(id)).filter(([section]) => answer.draft[section as AreaSection]);
  _arvDraftUndo.set(id, Object.fromEntries(written));
  const filled = _arvFill(id, answer.draft, false);
  drawInto(
    message(id),
    html`Drafted ${counted(filled, 'section')} from ${counted(answer.facts, 'fact')} on file — edit, then <b>Save</b>. ${undoButton(id)}`,
  );
}

export function _arvUndo(id: string): void {
  const before = _arvDraftUndo.get(id);
  if (!before || !bodyOf(id)) return;
  for (const box of boxesOf(id)) box.value = before[keyOf(box)] ?? box.value;
  _arvDraftUndo.delete(id);
  _arvTyped(id);
  say(message(id), 'Back to what you had.');
}

export async function _arvSave(type: string, id: string, pressed: HTMLButtonElement): Promise<void> {
  const sent = textsOf(boxesOf(id).filter(isChanged));
  const fields = Object.fromEntries(Object.entries(sent).map(([key, text]) => [key, text.trim()]));
  pressed.disabled = true;
  const answer = await ask(saveRecord, { type: tableName(type), record: { id, ...fields }, existing: true });
  pressed.disabled = false;
  if (!answer.ok) return void fail('Could not save', answer.error || 'could not save');
  _arvDraftUndo.delete(id);
  for (const box of boxesOf(id)) box.dataset['stored'] = sent[keyOf(box)] ?? box.dataset['stored'];
  _arvTyped(id);
  say(message(id), 'Saved.', 'ok');
  on.showToast({ kind: 'success', title: 'Area saved', msg: 'Every Rudi Zadu that lists a home here picks it up on its next publish.' });
}

const drawStrip = (id: string): void => drawInto(`arvPh_${id}`, photoStrip(id));

export function _arvPhToggle(id: string, at: number): void {
  const photo = _arvPhList.get(id)?.[at];
  if (!photo || photo.have) return;
  const picks = _arvPhPicks.get(id) ?? new Set();
  if (!picks.delete(photo.key)) picks.add(photo.key);
  _arvPhPicks.set(id, picks);
  drawStrip(id);
  document.querySelector<HTMLElement>(`#arvPh_${CSS.escape(id)} [data-arvph="${at}"]`)?.focus();
}

/** Looks for free pictures of the place. */
export async function _arvPhotosFind(id: string, pressed: HTMLButtonElement): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Looking…' });
  const answer = await ask(findAreaPhotos, { id });
  if (answer.ok) {
    _arvPhList.set(id, answer.photos);
    _arvPhPicks.delete(id);
  } else on.showToast({ kind: 'warn', title: 'No pictures', msg: answer.error });
  drawStrip(id);
}

export async function _arvPhotosAdd(id: string, pressed: HTMLButtonElement): Promise<void> {
  const picks = [...(_arvPhPicks.get(id) ?? [])];
  if (!picks.length) return;
  Object.assign(pressed, { disabled: true, textContent: 'Fetching…' });
  const answer = await ask(addAreaPhotos, { id, picks });
  if (!answer.ok) {
    Object.assign(pressed, { disabled: false, textContent: 'Add the picked ones' });
    return void fail('Could not add photos', answer.error || 'could not add');
  }
  const { length } = answer.added;
  if (length) {
    const msg = 'On the Photos card now, credit kept. Republish a Rudi Zadu to carry the new cover.';
    on.showToast({ kind: 'success', title: `${counted(length, 'photo')} added`, msg });
  } else on.showToast({ kind: 'warn', title: 'Nothing added', msg: 'The pictures could not be fetched.' });
  _arvPhPicks.delete(id);
  // The card itself isn't drawn anew while something is typed in it.
  const now = await ask(areaPhotos, { id });
  if (now.ok) _arvPhList.set(id, now.photos);
  drawStrip(id);
  await on._entityDetailRefresh();
}

/** Shows the page as a buyer sees it, from the boxes as they are now; pressed again, it goes. */
export async function _arvPreview(id: string): Promise<void> {
  const place = document.getElementById(`arvPrev_${id}`);
  if (!place) return;
  if (previewed.delete(id)) return void Object.assign(place, { hidden: true, innerHTML: '' });
  previewed.add(id);
  const drawn = _arvPreviewAgain(id);
  place.scrollIntoView({ block: 'nearest' });
  await drawn;
}

/** A card that is drawn anew, as it is after each save, still shows its preview. */
export async function _arvPreviewAgain(id: string): Promise<void> {
  const place = document.getElementById(`arvPrev_${id}`);
  if (!place || !previewed.has(id)) return;
  place.hidden = false;
  drawInto(place.id, html`<p class="says muted" role="status">Drawing…</p>`);
  const answer = await ask(previewArea, { id, theme: 'app', fields: _arvRead(id) });
  if (!previewed.has(id)) return;
  if (!answer.ok) return drawInto(place.id, html`<p class="says late" role="alert">Could not draw it.</p>`);
  const drawn = answer.html ? trusted(answer.html) : html`<p>Nothing saved yet.</p>`;
  drawInto(place.id, html`<p class="hint">As a buyer sees it — what is in the boxes now; Save puts it on their pages</p>${drawn}`);
}

/** The zone builder within the page of a Rudi Zadu. It lives on while the page around it is drawn anew. */
import { call, on } from '#core/page/handlers.ts';
import { chip, empty, tryAgain } from '#core/page/kit.ts';
import { byId } from './find.ts';

export const mountId = 'zeHost';
const longestOpeningMs = 60_000;

interface Editor {
  zoneId: string;
  place: HTMLElement;
  /** How far the form was scrolled when it was put away. */
  top: number;
}
let editor: Editor | undefined;
/** Somebody asked for the page as it is stored: the next editor is a new one. */
let isFresh = false;
/** What the next editor takes over from the one before it: the work in it, and who is to be ticked. */
let carried: { at: number; offered: string | undefined } | undefined;
let toTick = '';

export function openAfresh(): void {
  isFresh = true;
}

function isWhole(zoneId: string): boolean {
  return editor?.zoneId === zoneId && editor.place.querySelector('#rbLeft') !== null && on._roomState?.companyId === zoneId;
}

/** Puts the editor of a zone into the page: the one that was put away, else a new one. */
export async function showEditor(zoneId: string): Promise<void> {
  const slot = byId('zeSlot');
  if (!slot || !editor || isFresh || !isWhole(zoneId)) return openEditor(zoneId);
  if (editor.place.isConnected) return;
  slot.replaceChildren(editor.place);
  byId('rbLeft')?.scrollTo(0, editor.top);
  // A frame that comes into the page again has lost what stood in it.
  delete byId('rbLive')?.dataset['ref'];
  on._rbLiveKick(true);
}

/** Runs before the page is drawn anew, while what was typed can still be read. */
export function putAway(): void {
  if (!editor?.place.isConnected) return;
  editor.top = byId('rbLeft')?.scrollTop ?? 0;
  on._rbDraftFlush();
}

export async function openEditor(zoneId: string): Promise<void> {
  const slot = byId('zeSlot');
  isFresh = false;
  if (!slot) return;
  putAway();
  const place = Object.assign(document.createElement('div'), { id: mountId, textContent: 'Opening the page editor…' });
  editor = { zoneId, place, top: 0 };
  slot.replaceChildren(place);
  let why = '.';
  try {
    await on._roomOpen(zoneId, 'buyer_zone', { inline: true, live: true, mount: mountId });
    if (editor?.place === place) takeOver();
  } catch (error) {
    why = `: ${(error as Error).message}`;
  }
  if (editor?.place !== place || place.querySelector('#rbLeft')) return;
  const again = tryAgain(call('_zeReopen'));
  place.innerHTML = empty({ text: `The page editor did not open${why}`, action: again, alert: true }).text;
}

/** Puts back the work that the editor before held. An older draft is left to its banner, where the user decides. */
function takeOver(): void {
  const [from, contactId] = [carried, toTick];
  carried = undefined;
  toTick = '';
  const draft = on._rbDraftPending;
  if (from && draft?.snapshot && draft.savedAt !== from.offered && Date.now() - from.at < longestOpeningMs) {
    on._rbDraftApply(draft.snapshot);
    on._rbDraftDrop();
  }
  const tick = contactId && document.querySelector<HTMLInputElement>(`#rbLeft .roomCon[value="${CSS.escape(contactId)}"]`);
  if (!tick || tick.checked) return;
  tick.checked = true;
  on._rbPeopleCounts();
  on._rbRender();
  on._rbDraftTouch();
}

/** Builds the editor anew with the people who are on the zone now; what was typed in it stays. */
export async function rebuildEditor(zoneId: string, newcomer: string): Promise<void> {
  if (!editor?.place.isConnected || editor.zoneId !== zoneId) return;
  if (isWhole(zoneId)) {
    const offered = on._rbDraftPending?.savedAt;
    if (!(await on._rbDraftSaveNow())) {
      const msg =
        'What you typed in the page editor could not be saved, so the editor stays as it is. It shows the change once you open it again.';
      return void on.showToast({ kind: 'warning', title: 'The editor was not opened anew', msg });
    }
    carried = { at: Date.now(), offered };
  }
  toTick = newcomer;
  await openEditor(zoneId);
}

/** Takes the editor out of the page, because another one opens or the zone is gone. */
export function park(isGone = false): void {
  if (!editor) return;
  const { place } = editor;
  const slot = place.closest('#zeSlot');
  putAway();
  place.remove();
  editor = undefined;
  if (isGone || !slot) return;
  const again = chip({ label: 'Open it again', press: call('_zeReopen') });
  slot.innerHTML = empty({ text: 'The page editor closed when another one opened. What you typed is saved.', action: again }).text;
}

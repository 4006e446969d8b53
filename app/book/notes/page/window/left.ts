/**
 * A note that was being written when its window went, because the app was locked, quit or started anew. The next window
 * offers it.
 */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { lockState } from '#frame/security/shared/lock.ts';
import type { Mention } from '../../shared/note.ts';
import { _mentionRenderChips } from '../mentions/chips.ts';
import { _mentionGet, _mentions } from '../mentions/lists.ts';
import type { NoteTarget } from './composer.ts';
import { openNoteWindow } from './window.ts';

/** The id that the note will have follows. */
const keyStart = 'zovira_unsaved_note_';
const boxId = 'entityNoteText';
const fields = [boxId, 'entityNoteType', 'entityNoteDate'];

interface LeftNote {
  target?: Partial<NoteTarget>;
  values: string[];
  mentions: Mention[];
}

const fieldOf = (id: string): HTMLInputElement | null => document.querySelector(`#zvNoteOv #${id}`);

export function leaveNote(): void {
  const values = fields.map((id) => fieldOf(id)?.value ?? '');
  if (!values[0]?.trim()) return;
  const { type, id, label, record = {} } = on._zvNoteTgt ?? {};
  const target = type &&
    id && { type, id, label, record: { companyId: firstText(record, 'companyId'), partnerId: firstText(record, 'partnerId') } };
  keep(keyStart + fieldOf(boxId)?.dataset['note'], JSON.stringify({ ...(target && { target }), values, mentions: _mentionGet(boxId) }));
}

/** Nothing is told while the app is locked: the window starts anew once it is open. */
export async function offerLeftNotes(): Promise<void> {
  const keys = Object.keys(localStorage).filter((key) => key.startsWith(keyStart));
  const state = keys.length > 0 && (await ask(lockState, {}));
  if (!state || !state.ok || state.locked) return;
  for (const key of keys) {
    const { target, values }: LeftNote = JSON.parse(kept(key) ?? '{"values":[]}');
    showToast({
      id: key,
      kind: 'warning',
      persistent: true,
      title: target?.label ? `Your note on ${target.label} is not saved yet` : 'A note is not saved yet',
      msg: values[0]?.slice(0, 100),
      actionLabel: 'Back to it',
      onclickJs: call('_zvNoteBack', key),
      onDismiss: () => localStorage.removeItem(key),
    });
  }
}

/** Another window left a note as it closed, or took one up. */
export function followLeftNotes({ key, newValue }: StorageEvent): void {
  if (!key?.startsWith(keyStart)) return;
  if (newValue) void offerLeftNotes();
  else dismissToast(key);
}

/** Opens the note as it was left, unless another one is being written. */
export function _zvNoteBack(key: string): void {
  const left = kept(key);
  if (fieldOf(boxId)) return fieldOf(boxId)?.focus();
  dismissToast(key);
  if (!left) return;
  const { target, values, mentions }: LeftNote = JSON.parse(left);
  openNoteWindow(target, values[1]);
  Object.assign(fieldOf(boxId)?.dataset ?? {}, { note: key.slice(keyStart.length) });
  for (const [at, id] of fields.entries()) Object.assign(fieldOf(id) ?? {}, { value: values[at] });
  _mentions[boxId] = mentions;
  _mentionRenderChips(boxId);
  localStorage.removeItem(key);
}

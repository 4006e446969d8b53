import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, icon, openDialog, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { choicesOf } from '#book/record-page/shared/field-choices.ts';
import { labelOf } from '../../shared/columns.ts';
import { fullMoney } from '../../shared/short-money.ts';
import { singularInSentence } from '../../shared/type-label.ts';
import { valueKindOf } from '../../shared/typed-field.ts';
import { pressOnEnter } from '../press-on-enter.ts';
import { _edtDef } from '../types.ts';
import { _ccmDone, _ccmQueue, _ccmState, review, type Staged } from './state.ts';

/** What the app keeps for itself; `space` and `teamSyncOff` tell the side on which it was made. */
export const ownFields: ReadonlySet<string> = new Set(
  'id cardId createdAt updatedAt _pendingConfirm space teamSyncOff emailGuessed emailIsGuess'.split(' '),
);
const long = 80;

function inputFor(type: string, key: string, value: unknown, isGuessed: boolean): Html {
  const label = `${labelOf(key)}${isGuessed ? ' (guessed from the domain)' : ''}`;
  const text = String(value ?? '');
  const given = { label, value: text, over: true, more: { id: `ccmf_${key}` } };
  // A deal whose stage is typed may end up in none; the states to choose from elsewhere are those of the USA alone.
  const choices = type === 'opportunity' ? choicesOf(type, key, text) : undefined;
  if (choices) return select({ ...given, choices: [...choices] });
  const kind = valueKindOf(key);
  if (kind === 'date' && /^(?:\d{4}-\d\d-\d\d)?$/.test(text)) return field({ ...given, type: 'date' });
  if (kind === 'currency' && typeof value === 'number') return field({ ...given, value: fullMoney(value) });
  return text.length > long ? textArea(given) : field(given);
}

function fieldsOf(type: string, record: Partial<AnyRecord>): Html[] {
  // A name that is made of others follows them, and an account is chosen by its name.
  const follows = (key: string): boolean => key === 'name' && ['firstName', 'lastName', 'companyName'].some((part) => record[part]);
  const isPlain = ([key, value]: [string, unknown]): boolean =>
    !ownFields.has(key) && !/^_|Id$|^createdBy$/.test(key) && !follows(key) && (typeof value !== 'object' || value === null);
  const isGuessed = Boolean(record['emailGuessed'] || record['emailIsGuess']);
  return Object.entries(record)
    .filter(isPlain)
    .map(([key, value]) => inputFor(type, key, value, isGuessed && key === 'email'));
}

function repeats(duplicates: Staged['duplicates'] = []): Html | false {
  const names = duplicates.map(({ name = '', score }) => (score === undefined ? name : `${name} (${score}%)`)).join(', ');
  return duplicates.length > 0 && html`<p class="like-these">${icon('warning', 's')}<span><b>On file already?</b> ${names}</span></p>`;
}

/** Somebody who was closed without a word waits in the queue, and comes again with the next note that names them. */
function moreWaiting(): string {
  const waiting = new Set(_ccmQueue.map(({ entityId }) => entityId).filter((id) => id !== _ccmState?.entityId && !_ccmDone.includes(id)));
  return waiting.size ? `${waiting.size} more to look at` : '';
}

/** Shows a proposed record, to be put right, saved or discarded; after the one that is open. Closing it leaves the record waiting. */
export function _ccmOpen(entityType: string, entityId: string, record: Partial<AnyRecord>, duplicates: Staged['duplicates'] = []): void {
  if (_ccmDone.includes(entityId)) return void on._ccmNavigateToRecord(entityType, entityId);
  const staged = { entityType, entityId, record, duplicates };
  if (_ccmState && _ccmState.entityId !== entityId) {
    _ccmQueue.push(staged);
    const line = document.getElementById('ccmWaiting');
    if (line) line.textContent = moreWaiting();
    return;
  }
  document.querySelector<HTMLDialogElement>('#confirmCreateModal')?.remove();
  review(staged);
  const dialog = openDialog({
    id: 'confirmCreateModal',
    width: 560,
    title: `New ${singularInSentence(entityType, _edtDef(entityType))}: is this right?`,
    body: html`${repeats(duplicates)}<div class="form">${fieldsOf(entityType, record)}</div><p id="ccmStatus" class="failed" role="alert"></p>`,
    actions: [
      html`<span class="muted grow" id="ccmWaiting">${moreWaiting()}</span>`,
      button({ label: 'Discard', press: call('_ccmReject') }),
      button({ label: '✓ Save Record', kind: 'primary', press: call('_ccmConfirm'), more: { id: 'ccmConfirmBtn' } }),
    ],
    closed: () => _ccmState === staged && review(null),
  });
  pressOnEnter(dialog, 'ccmConfirmBtn');
  keepsTyped(dialog);
}

export function closeReview(): void {
  document.querySelector<HTMLDialogElement>('#confirmCreateModal')?.close();
}

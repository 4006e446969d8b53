import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { confirmRecord, rejectRecord } from '../../shared/review-routes.ts';
import { closeReview, ownFields } from './modal.ts';
import { _ccmQueueNext, _ccmState, decided, type Staged } from './state.ts';

const nextAfter = 400;
const showAfter = 250;

function typed({ entityType, record }: Staged): { [field: string]: string } {
  const edits: { [field: string]: string } = {};
  for (const key of Object.keys(record)) {
    const input = ownFields.has(key) ? null : (document.getElementById(`ccmf_${key}`) as HTMLInputElement | null);
    // What nobody touched goes as it was proposed, and not as it is shown: an amount is no text.
    if (input) edits[key] = (input.value === input.defaultValue ? String(record[key] ?? '') : input.value).trim();
  }
  // Two fields that say the same stay in step.
  if (entityType === 'company' && edits['companyName'] !== undefined) edits['name'] = edits['companyName'];
  if (entityType === 'contact' && record['partnerId'] && edits['company'] !== undefined) edits['partnerName'] = edits['company'];
  return edits;
}

/** Opens the next record that waits; tells whether there was one. */
function goOn(): boolean {
  const next = _ccmQueueNext();
  if (next) setTimeout(() => on._ccmOpen(next.entityType, next.entityId, next.record, next.duplicates), nextAfter);
  return next !== undefined;
}

function sayError(why: string): void {
  const status = document.getElementById('ccmStatus');
  if (status) status.textContent = `Error: ${why || 'unknown'}`;
}

function setButton(label: string, disabled: boolean): void {
  const save = document.getElementById('ccmConfirmBtn');
  if (save) Object.assign(save, { textContent: label, disabled });
}

/** Saves the record under review with what the user changed. */
export async function _ccmConfirm(): Promise<void> {
  const staged = _ccmState;
  if (!staged) return;
  const { entityType, entityId, record } = staged;
  setButton('Saving…', true);
  const answer = await ask(confirmRecord, { entityType: tableName(entityType), entityId, edits: typed(staged), record });
  if (!answer.ok) {
    sayError(answer.error);
    return setButton('✓ Save Record', false);
  }
  if (!decided(staged)) return;
  closeReview();
  showToast({ kind: 'success', title: 'Record saved' });
  if (!goOn()) setTimeout(() => void on._ccmNavigateToRecord(entityType, entityId, answer.record), showAfter);
}

/** Discards the record under review. */
export async function _ccmReject(): Promise<void> {
  const staged = _ccmState;
  if (!staged) return;
  const answer = await ask(rejectRecord, { entityType: tableName(staged.entityType), entityId: staged.entityId });
  if (!answer.ok) return sayError(answer.error);
  if (!decided(staged)) return;
  closeReview();
  showToast({ kind: 'warning', title: 'Record discarded' });
  goOn();
}

/** Shows a saved record on its page. A person of the open company is shown there instead, which the ground sees to. */
export async function _ccmNavigateToRecord(type: string, id: string, record?: AnyRecord): Promise<void> {
  try {
    if (type === 'company') await on.openCompanyById(id);
    else await on._openEntityPage(type, id, record);
  } catch (error) {
    console.warn('[review] the saved record could not be shown:', error);
  }
}

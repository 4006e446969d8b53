import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { tableName } from '#core/shared/records.ts';
import { convertRecord } from '#book/records/shared/convert.ts';

/** Tells whether it was done. */
async function convert(from: 'company' | 'partner', id: string, name: string, line: string): Promise<boolean> {
  const toType = from === 'company' ? 'partner' : 'company';
  const goes = 'Its people, notes, tasks, documents and mail go with it.';
  if (!(await showConfirm(`Make ${name} a ${toType}?`, [`${goes} ${line}`], `Make it a ${toType}`))) return false;
  const toast = on.showToast({ kind: 'loading', title: `Moving ${name}…`, persistent: true });
  const answer = await ask(convertRecord, { fromType: tableName(from), id, toType });
  on.dismissToast(toast);
  if (!answer.ok) {
    on.showToast({ kind: 'error', title: 'Could not convert it', msg: answer.error });
    return false;
  }
  on.showToast({ kind: 'success', title: `${name} is a ${toType} now` });
  on._pruneRecentlyViewed(from, [id]);
  await on._edGoRecordFor(answer.type, answer.id);
  return true;
}

export function convertToPartner(id: string, name: string): Promise<boolean> {
  return convert('company', id, name, 'Its deals name it as their partner, and have no account then.');
}

/** The way back, for one that was made a partner by mistake or buys for itself now. */
export function convertToCompany(id: string, name: string): Promise<boolean> {
  return convert('partner', id, name, 'Its own deals are its own again, and its people no longer read their Partner Zone.');
}

import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { tableName } from '#core/shared/records.ts';
import { convertRecord } from '#book/records/shared/convert.ts';

export async function convertToPartner(id: string, name: string): Promise<void> {
  const lines = ['Its people, notes, tasks, documents and mail go with it. Its deals name it as their partner, and have no account then.'];
  if (!(await showConfirm(`Make ${name} a partner?`, lines, 'Make it a partner'))) return;
  const toast = on.showToast({ kind: 'loading', title: `Moving ${name}…`, persistent: true });
  const answer = await ask(convertRecord, { fromType: tableName('company'), id, toType: 'partner' });
  on.dismissToast(toast);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not convert it', msg: answer.error });
  on.showToast({ kind: 'success', title: `${name} is a partner now` });
  on._pruneRecentlyViewed('company', [id]);
  await on._edGoRecordFor(answer.type, answer.id);
}

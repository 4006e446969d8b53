import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { evaluateList, saveListRules, syncList } from '../../shared/rule-routes.ts';
import { _lrRender } from './card.ts';
import { _lrCollect } from './collect.ts';
import { _lrEnsureFields } from './edit.ts';

function say(listId: string, text: string, failed = false): void {
  const line = document.getElementById(`lrStatus_${listId}`);
  if (line) Object.assign(line, { textContent: text, className: failed ? 'failed' : 'muted' });
}

/** Stores the rules as they stand on the page and shows what they match; tells whether that worked. */
export async function _lrSave(listId: string, listType: string): Promise<boolean> {
  const rules = _lrCollect(listId);
  if (!rules) return false;
  say(listId, 'Saving…');
  const place = { listId, listType: tableName(listType) };
  const saved = await ask(saveListRules, { ...place, rules });
  if (!saved.ok) {
    say(listId, saved.error || 'Save failed', true);
    return false;
  }
  const found = await ask(evaluateList, place);
  // What is being typed by now stays, with the cursor in it.
  const isSame = JSON.stringify(_lrCollect(listId)) === JSON.stringify(rules);
  if (isSame) _lrRender(place, found.ok ? found : { matched: [] });
  void _lrEnsureFields(rules.entityType ?? '', listId);
  say(listId, found.ok ? `${counted(found.count, 'record')} match` : 'Saved');
  return true;
}

/** Stores the rules and puts on the list what they match. */
export async function _lrSync(listId: string, listType: string): Promise<void> {
  say(listId, 'Syncing…');
  if (!(await _lrSave(listId, listType))) return;
  const answer = await ask(syncList, { listId, listType: tableName(listType) });
  if (!answer.ok) return say(listId, answer.error || 'Sync failed', true);
  const { added, total } = answer;
  showToast({
    kind: 'success',
    title: added ? `${added} added to the list` : 'Already up to date',
    msg: `${counted(total, 'record')} match these rules`,
  });
  await on._entityDetailRefresh();
}

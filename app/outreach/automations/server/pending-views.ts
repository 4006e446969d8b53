import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { behindTheScenes, pause } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isTableName, tableName, type AnyRecord } from '#core/shared/records.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import { lists } from '#book/lists/server/door.ts';
import { _rowVal } from '#book/records/shared/cell-value.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { displayText } from '../shared/conditions.ts';
import { _fieldSweepWords } from '../shared/field-changes.ts';
import { mergeOf, mergeView, refsOf, tellOf } from '../shared/pending-stale.ts';
import { actionLabels, actionsOf, describe, type Action, type Rule } from '../shared/rule.ts';
import { bySystem, filled, nowOf, orLog, ruleById } from './rule-book.ts';
import { stillSo, type StillSo } from './still-so.ts';
import { contactOf } from './whom.ts';

const toPeople = ['enroll_sequence', 'send_template', 'add_to_event', 'draft'];

/** An action in plain words, with what it takes and whom it goes to: the yes is for this mail, and for this value. */
function deedOf(app: App, action: Action, rule: Rule, person: string): string {
  const { followupId = '', sequenceId = '', listId = '', field, value, text, prompt } = action;
  const { _listTypes, _listFindRec } = app.use(lists);
  const list = listId && _listTypes().flatMap((type) => _listFindRec(tableName(type), listId) ?? [])[0];
  const taken = app.store.get('followup', followupId) ?? app.store.get('sequence', sequenceId) ?? (list || {});
  const what = firstText(taken, 'name') || text || prompt || value;
  // The builder's words say more than a bare "draft" or "flag hot".
  const label = what || field ? undefined : actionLabels.get(action.type);
  const deed = describe(action, rule);
  return (
    (label && deed === action.type.replaceAll('_', ' ') ? label : deed) +
    phrase(' ', action.transform === 'guess_email' ? '' : field && labelOf(field)) +
    phrase(' “', what?.slice(0, 80), '”') +
    (toPeople.includes(action.type) ? phrase(' for ', person) : '')
  );
}

/** Records that shared a name alone, and were told apart by it since. The next sweep asks about those that still share one. */
function areRenamed(row: Approval, records: readonly (AnyRecord | null)[]): boolean {
  const { type, names, reason } = mergeOf(row);
  return reason === 'name' && records.some((record, at) => record && names[at] && displayName(type, record) !== names[at]);
}

/** The row with its view; null when nothing is left of what it was about. */
function viewed(app: App, row: Approval): Approval | null {
  const read = (type: string, id: string): AnyRecord | null => (isTableName(type) ? app.store.get(type, id) : null);
  const refs = refsOf(row);
  if (!refs) return row;
  if (refs.kind === 'merge') {
    const [keeper, folded] = [read(refs.type, refs.keep), refs.merge.map((id) => read(refs.type, id))];
    return keeper && folded.some(Boolean) && !areRenamed(row, [keeper, ...folded])
      ? { ...row, view: mergeView(row, keeper, folded, app.now()) }
      : null;
  }
  if (refs.kind === 'sweep') {
    // A later change of one field builds on the earlier, so the first tells whether they still apply.
    const changes = [...Map.groupBy(refs.changes, ({ et, id, field }) => `${et} ${id} ${field}`).values()].flatMap((chain) => {
      const { et, id, field, from } = chain[0]!;
      const record = read(et, id);
      return record && displayText(_rowVal(record, field)) === displayText(from) ? chain : [];
    });
    const view = {
      head: `Update ${counted(changes.length, 'value')}`,
      sub: row.ruleName ?? '',
      why: _fieldSweepWords(changes),
      warn: '',
      open: [],
    };
    return changes.length ? { ...row, changes, count: changes.length, view } : null;
  }
  const [record, rule] = [read(refs.type, refs.id), ruleById(app, row.ruleId ?? '')];
  if (!record) return null;
  const contact = rule && contactOf({ app, rule, type: refs.type, rec: record, event: row.event ?? '', details: row.details ?? {} });
  const person = contact && contact.id !== record.id ? displayName('contact', contact) : '';
  const deeds = rule ? actionsOf(rule).map((action) => deedOf(app, action, rule, person)) : [];
  const open = [{ type: refs.type, id: refs.id, label: 'Open the record' }];
  // A long name of a rule must not hide whom it is about.
  const head = `${phrase('', row.who, ' · ')}${row.ruleName || 'Automation'}`;
  const sub = `Approving will: ${filled(deeds.join(', '), { type: refs.type, rec: record }) || 'only log it'}`;
  return { ...row, view: { head, sub, why: tellOf(refs.type, record, app.now()), warn: '', open } };
}

async function retire(app: App, { id, details = {} }: Approval): Promise<void> {
  await app.store.patch('automation_pending', id, { status: 'expired', resolvedAt: nowOf(app) }, bySystem);
  // Whom an edited rule leaves out has their turn once it is about them again.
  const mark = firstText(details, 'mark');
  if (mark) await app.store.remove('automation_mark', mark, bySystem);
}

/** All that waits, the rules' own with their views. An approval that nothing is left of, or that no longer applies, is retired on the way. */
export async function waitingApprovals(app: App): Promise<Approval[]> {
  const [kept, isStillSo]: [Approval[], StillSo] = [[], stillSo(app)];
  for (const row of await app.store.find('automation_pending', { status: 'pending' })) {
    await pause();
    if (app.store.get('automation_pending', row.id)?.status !== 'pending') continue;
    const shown = viewed(app, row);
    if (shown && (await isStillSo(row))) kept.push(shown);
    else await retire(app, row);
  }
  return kept;
}

/** What the agents ask is looked after by them. */
const agents = 'qvl';

function idsAsked(row: Approval): string[] {
  const refs = row.ruleId === agents ? undefined : refsOf(row);
  if (refs?.kind === 'merge') return [refs.keep, ...refs.merge];
  return refs?.kind === 'sweep' ? refs.changes.map(({ id }) => id) : refs ? [refs.id] : [];
}

/** The ids of the records that rules have asked about. */
export const askedAbout: Service<Pick<Set<string>, 'add' | 'has'>> = service('the records that rules ask about');

export function makeAskedAbout(app: App): Pick<Set<string>, 'add' | 'has'> {
  const ids = new Set<string>();
  let isRead = false;
  // In steps, for the first write of the day waits for this: the table also keeps what agents ever proposed.
  void orLog(app, 'what rules ask about could not be read', async () => {
    for (const row of await app.store.find('automation_pending', { status: 'pending' })) for (const id of idsAsked(row)) ids.add(id);
    isRead = true;
  });
  // Until then it may be any record.
  return { add: (id) => ids.add(id), has: (id) => !isRead || ids.has(id) };
}

/** Several fields of a record, or several mails, are often written at once. */
const afterWrites = 3000;
const due = new WeakSet<App>();

/** Looks again at what waits, shortly after something was written of a record that it is about: the counts elsewhere go by the stored rows. */
export function followWaiting({ table, record }: Write, app: App): void {
  const asked = app.use(askedAbout);
  if (table === 'automation_pending') {
    for (const id of idsAsked(record)) asked.add(id);
    return;
  }
  const about = [record.id, ...['contactId', 'companyId', 'entityId'].map((field) => firstText(record, field))];
  if (due.has(app) || table.startsWith('automation') || !about.some((id) => id && asked.has(id))) return;
  due.add(app);
  app.after('ending what rules need not ask any more', afterWrites, () => {
    due.delete(app);
    return behindTheScenes(() => waitingApprovals(app));
  });
}

import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { isTableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { isProposal, type Approval } from '#ai/agents/shared/proposal.ts';
import { actOnProposal } from '#ai/agents/shared/queue-routes.ts';
import { _DISMISS_REASONS, type Settled, type SettledAll, type Settling } from '../shared/routes.ts';
import { askLater } from './clock.ts';
import { duplicateSweeps } from './door.ts';
import { isUnsent, runAndLog } from './engine.ts';
import { _fieldSweepApply } from './field-sweep.ts';
import { bySystem, nowOf, ruleById } from './rule-book.ts';
import { stillSo, type StillSo } from './still-so.ts';

const refused = (error: string): Refused => ({ ok: false, error });

function _dismissStamp(app: App, { reason, dismissReason, reasonNote }: Settling): Partial<Approval> {
  const key = (reason || dismissReason || '').trim();
  if (!_DISMISS_REASONS.some((known) => known.key === key)) return { dismissedAt: nowOf(app) };
  const note = reasonNote?.trim().slice(0, 280);
  return { dismissedAt: nowOf(app), dismissReason: key, ...(note && { dismissNote: note }) };
}

async function carryOut(app: App, row: Approval, isStillSo: StillSo): Promise<Settled | Refused> {
  const { kind, ruleId = '', ruleName = '', entityType = '', entityId = '', event = '', changes = [], details } = row;
  if (kind === 'merge') return app.use(duplicateSweeps).approvePending(row, true);
  if (kind === 'field_sweep') {
    const applied = await _fieldSweepApply(app, changes, { id: ruleId, name: ruleName });
    const left = changes.length - applied;
    return { ok: true, said: `Updated ${counted(applied, 'value')}${left ? `; ${left} had changed meanwhile and stayed` : ''}` };
  }
  const rule = ruleById(app, ruleId);
  const rec = isTableName(entityType) ? app.store.get(entityType, entityId) : null;
  if (!rule) return refused('The automation behind this was deleted.');
  if (!rec) return refused('The record it was about was deleted.');
  if (!(await isStillSo(row))) return refused('What it asked about is no longer so.');
  return { ok: true, results: await runAndLog(app, rule, { type: entityType, rec }, event, details, 'approved') };
}

/** What waits for a connection is done by itself later. */
const couldDoNothing = ({ results = [] }: Settled): boolean => results.length > 0 && results.every((one) => !one.ok && !isUnsent(one));

/** Approves or dismisses one waiting row. It leaves the queue before anything is done, and comes back when nothing could be. */
export async function settle(app: App, asked: Settling, isStillSo: StillSo = stillSo(app)): Promise<Settled | Refused> {
  const { id, dismiss } = asked;
  const change = (fields: Partial<Approval>): Promise<unknown> => app.store.patch('automation_pending', id, fields, bySystem);
  const row = app.store.get('automation_pending', id);
  if (row?.status !== 'pending') return refused('That is not waiting any more.');
  // The agents' own route knows who may approve what.
  if (isProposal(row)) {
    const acted = await app.api(actOnProposal, { verb: dismiss ? 'skip' : 'approve', id });
    if (acted.ok && dismiss) await change(_dismissStamp(app, asked));
    return acted.ok ? { ok: true, said: acted.note, ...(acted.handoff && { draftId: acted.draftId ?? '' }) } : acted;
  }
  if (dismiss) {
    const dismissed = _dismissStamp(app, asked);
    await change({ status: 'dismissed', resolvedAt: nowOf(app), ...dismissed });
    // “Not now” asks for another time; anything else says that the records are different.
    if (dismissed.dismissReason === 'bad_timing') await askLater(app, row);
    else if (row.kind === 'merge') await app.use(duplicateSweeps).approvePending(row, false);
    return { ok: true };
  }
  await change({ status: 'ran', resolvedAt: nowOf(app) });
  const outcome = await carryOut(app, row, isStillSo).catch((failure) => refused(reasonOf(failure)));
  if (!outcome.ok || couldDoNothing(outcome)) await change({ status: 'pending', resolvedAt: undefined });
  return outcome;
}

/** What a rule asks of many records, with one answer. */
export async function settleAll(app: App, { ids, ...asked }: Omit<Settling, 'id'> & { ids: readonly string[] }): Promise<SettledAll> {
  const [failed, idle, isStillSo]: [string[], string[], StillSo] = [[], [], stillSo(app)];
  for (const id of ids) {
    const settled = await settle(app, { ...asked, id }, isStillSo);
    const unable = settled.ok ? settled.results?.find(({ ok }) => !ok) : undefined;
    if (!settled.ok) failed.push(settled.error);
    else if (unable) failed.push(unable.note || unable.type);
    else if (settled.results?.length && settled.results.every(({ isIdle }) => isIdle)) idle.push(settled.results[0]!.note);
    await pause();
  }
  return { ok: true, done: ids.length - failed.length, failed, ...(idle.length && { idle }) };
}

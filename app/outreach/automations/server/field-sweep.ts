/** Setting fields: on one record for an action, and over the whole book for a sweep. */
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { counted } from '#core/shared/counted.ts';
import { isTableName, newId, type AnyRecord } from '#core/shared/records.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import { companies } from '#book/companies/server/door.ts';
import { isJoined, joined, type Joined } from '#book/companies/shared/joined.ts';
import { addressGuesses } from '#book/contacts/server/door.ts';
import { liftsOptOut } from '#book/contacts/shared/contact-status.ts';
import { isGuessed } from '#book/contacts/shared/guessed-address.ts';
import { namesOf } from '#book/contacts/shared/person-name.ts';
import { customTypes, fieldFormats } from '#book/records/server/door.ts';
import { _recKey, _rowVal } from '#book/records/shared/cell-value.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { teammates } from '#team/sync/server/door.ts';
import { displayText } from '../shared/conditions.ts';
import { _fieldSweepWords, transformed, type Change } from '../shared/field-changes.ts';
import { _isFieldSweepRule, actionsOf, asksFirst, type Action, type Rule } from '../shared/rule.ts';
import { recordTypeOf } from '../shared/triggers.ts';
import type { Subject } from './door.ts';
import { gatesOf } from './engine.ts';
import { bySystem, nowOf, whoIs, writeRun } from './rule-book.ts';

export const mostPerRun = (rule: Rule): number => (Number(rule.maxPerRun) > 0 ? Number(rule.maxPerRun) : 200);

/** The likeliest address that nobody has; `taken` are those that this run has given out. */
async function guessAddress(app: App, person: AnyRecord, taken: Set<string>): Promise<string> {
  const { _resolveAcctDomain, _inferAccountEmailProfile, _buildEmailCandidates } = app.use(addressGuesses);
  const companyId = firstText(person, 'companyId');
  const contacts = companyId ? await app.store.find('contact', { companyId }) : [];
  const { domain } = await _resolveAcctDomain({ companyId, contacts, urlHint: firstText(person, 'url') });
  if (!domain) return '';
  const { convention } = _inferAccountEmailProfile(contacts.filter((one) => !isGuessed(one)));
  const names = await app.use(addressIndex)();
  const { first, last } = namesOf(person);
  const candidates = _buildEmailCandidates(first, last, domain, convention);
  const free = candidates.find(({ address }) => !taken.has(address) && !names.withAddress(address).length)?.address ?? '';
  taken.add(free);
  return free;
}

/** What an action would change on a record; null for nothing. Throws for a value that the field can't hold. */
export async function changeFor(
  app: App,
  action: Action,
  type: string,
  record: AnyRecord,
  taken: Set<string> = new Set(),
): Promise<Change | null> {
  const field = _recKey(record, action.field ?? '') ?? action.field ?? '';
  if (!isTableName(type) || /^(id|createdAt|updatedAt|_.*)$/i.test(field)) throw new Error(`${field} can’t be set by a rule`);
  const from = displayText(record[field]);
  const guess = action.transform === 'guess_email';
  const wanted = guess ? from || (await guessAddress(app, record, taken)) : transformed(action, record);
  if (wanted === from || (type === 'contact' && liftsOptOut(record, { [field]: wanted }).length)) return null;
  const read = app.use(fieldFormats).readTyped(type, { [field]: wanted }, record);
  if (typeof read === 'string') throw new Error(read);
  // The store may write the value in a form of its own, which is the one that the next sweep finds.
  const to = app.store.shape(type, { ...record, ...read })[field];
  if (displayText(to) === from) return null;
  return { et: type, id: record.id, field, from, to: read[field], name: whoIs({ type, rec: record }), ...(guess && { guess }) };
}

/** Leaves alone what somebody edited since the change was worked out; gives the number of values written. */
export async function writeChanges({ store, use }: App, changes: readonly Change[]): Promise<number> {
  let written = 0;
  const moved = new Map(joined.map((type): [Joined, string[]] => [type, []]));
  for (const ofRecord of Map.groupBy(changes, ({ et, id }) => `${et}:${id}`).values()) {
    await pause();
    const { et, id } = ofRecord[0]!;
    const record = isTableName(et) ? store.get(et, id) : null;
    if (!record || !isTableName(et)) continue;
    const changed: AnyRecord = { ...record };
    const before = written;
    for (const { field, from, to, guess } of ofRecord) {
      if (displayText(_rowVal(changed, field)) !== displayText(from)) continue;
      Object.assign(changed, { [_recKey(changed, field) ?? field]: to }, guess && { emailIsGuess: true, emailGuessed: true });
      written += 1;
    }
    if (written === before) continue;
    await store.put(et, changed, bySystem);
    if (isJoined(et) && changed['company'] !== record['company'] && changed['companyId'] === record['companyId']) moved.get(et)?.push(id);
  }
  for (const [type, ids] of moved) if (ids.length) await use(companies).moveToNamed(type, ids);
  return written;
}

/** Tells which records the user's own rules act on: a colleague has their own for theirs. Whose an account is looks after its people as well. */
export async function actedOnHere(
  { store, use }: App,
  type: string,
): Promise<(row: Lite<'companyId' | 'owner' | 'syncedFromInstall'>) => boolean> {
  const owners = new Map<string, unknown>();
  await eachInSteps(await store.findLiteSoon('company', ['accountOwner']), ({ id, accountOwner }) => {
    if (accountOwner) owners.set(id, accountOwner);
  });
  // A large book has many records, and few people who look after them.
  const known = new Map<string, boolean>();
  return ({ id, companyId, owner: ofRow, syncedFromInstall }) => {
    const owner = ofRow || owners.get(type === 'company' ? id : String(companyId));
    const key = `${String(owner ?? '')}\n${String(syncedFromInstall ?? '')}`;
    if (!known.has(key)) known.set(key, use(teammates).looksAfter({ owner, syncedFromInstall }));
    return known.get(key) === true;
  };
}

/**
 * The records that a scheduled rule goes over and that pass its gates, read one by one. Tidying fields is for the whole book;
 * who writes to a colleague's people, or makes tasks for them, is the colleague, and the places of the user's own life are no accounts.
 * It begins after the record `last`, and comes round to it.
 */
export async function* matching(app: App, rule: Rule, last: string = ''): AsyncGenerator<Subject & { rec: AnyRecord }> {
  const type = recordTypeOf(rule);
  if (!isTableName(type) || !app.use(customTypes)._svTypeKnown(type)) return;
  const stored = await app.store.findLiteSoon(type, ['syncedFromInstall', 'owner', 'companyId', 'converted', '_pendingConfirm']);
  // What an AI proposed is no record until the user says so.
  const all = stored.filter(({ _pendingConfirm }) => !_pendingConfirm);
  const [ids, isForAll] = [[] as string[], _isFieldSweepRule(rule)];
  const isOurs = await actedOnHere(app, type);
  await eachInSteps(isForAll ? all : await app.use(wall)._wallFilter(type, all), (row) => {
    // A lead that became a contact is met as that.
    if (isForAll || (isOurs(row) && !row.converted)) ids.push(row.id);
  });
  const own = new Set(isForAll ? [] : _ownMailIdentity(app.loadConfig()).emails);
  const [passes, next] = [await gatesOf(app, rule, type), ids.indexOf(last) + 1];
  for (const id of [...ids.slice(next), ...ids.slice(0, next)]) {
    await pause();
    const rec = app.store.get(type, id);
    // Nobody is followed up, or written to, by themselves.
    if (rec && !own.has(comparable(rec['email'])) && passes({ type, rec })) yield { type, rec };
  }
}

/** A record whose field can't take its new value is passed over, and so is a change that was declined. */
export async function sweepChanges(app: App, rule: Rule, declined: readonly Approval[] = []): Promise<Change[]> {
  const actions = actionsOf(rule).filter(({ type, field }) => type === 'set_field' && field);
  const keyOf = ({ et, id, field, to }: Change): string => [et, id, field, displayText(to)].join('\n');
  const unwanted = new Set(declined.flatMap(({ changes: before = [] }) => before.map(keyOf)));
  const [changes, changed, taken] = [[] as Change[], new Set<string>(), new Set<string>()];
  for await (const { type, rec } of matching(app, rule)) {
    for (const action of actions) {
      const change = await changeFor(app, action, type, rec, taken).catch(() => null);
      if (!change || unwanted.has(keyOf(change))) continue;
      changes.push(change);
      changed.add(rec.id);
      rec[change.field] = change.to;
    }
    if (changed.size >= mostPerRun(rule)) break;
  }
  return changes;
}

export async function _fieldSweepApply(app: App, changes: readonly Change[], rule: Rule): Promise<number> {
  const applied = await writeChanges(app, changes);
  await writeRun(app, {
    ruleId: rule.id,
    ruleName: rule.name || 'Update fields',
    event: 'fields.updated',
    kind: 'field_sweep',
    results: [{ type: 'set_field', ok: true, note: `updated ${counted(applied, 'value')} — ${_fieldSweepWords(changes)}`.slice(0, 300) }],
    summary: { applied, proposed: changes.length },
    mode: rule.approve === false ? 'auto' : 'approved',
  });
  return applied;
}

export async function hasWaitingBatch({ store }: App, { id }: Rule): Promise<boolean> {
  return (await store.find('automation_pending', { status: 'pending', kind: 'field_sweep', ruleId: id })).length > 0;
}

/** Applies the changes, or files them as one approval. */
export async function sweepFields(app: App, rule: Rule, declined: readonly Approval[]): Promise<{ applied: number; proposed: number }> {
  const changes = await sweepChanges(app, rule, declined);
  if (!changes.length) return { applied: 0, proposed: 0 };
  if (!asksFirst(rule)) return { applied: await _fieldSweepApply(app, changes, rule), proposed: 0 };
  const batch = { kind: 'field_sweep', event: 'fields.updated', changes, count: changes.length, who: counted(changes.length, 'change') };
  const row = { id: newId('pend_', 8), ruleId: rule.id, ruleName: rule.name || 'Update fields', ...batch, at: nowOf(app) };
  await app.store.put('automation_pending', { ...row, status: 'pending' }, bySystem);
  return { applied: 0, proposed: changes.length };
}

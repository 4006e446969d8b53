// What a colleague's change does to the records here.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { anyRecords, heirs } from '#book/records/server/door.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isClosedUnheard } from '#book/deals/shared/stages.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _shareReadValue } from '#team/sharing/shared/payload.ts';
import type { Audience, Clock, FieldsChange, LinkMove, RecordChange } from '../../shared/record-sync.ts';
import { _rsRootOf, isAccount } from '../accounts.ts';
import { teammates } from '../door.ts';
import { isInstallId, type RecSyncView } from '../view.ts';
import { isTaken } from './fields.ts';
import { _rsAudOf, both, hadBy, isAboutNothing, isRefiled } from './audience.ts';
import { _rsClockGet, _rsClockPut, clockId, keptListsOf, linkedAt, noteLinkedAt, timeOf, type ClockFields } from './clocks.ts';
import { _rsQueue, _rsQueueRecord } from './queue.ts';
import { takeBack } from './outgoing.ts';
import { _rsQueueTree, returnTo } from './tree.ts';
import { _rsEnsureType, inNewNames, isOwnTask, isSyncable, isTakenFrom, takeOwnFields } from './types.ts';
import { applyDeletion, giveUp } from './deletions.ts';
import { isTaking, others, passedOnTo } from './pass-on.ts';

/** Of two values written in the same millisecond every install keeps the same. */
const wins = (a: unknown, b: unknown): boolean => (JSON.stringify(a) ?? '') > (JSON.stringify(b) ?? '');

let takes = 0;
/** Whether a link that the store tells of came with a colleague's change. */
export const isTakingIn = (): boolean => takes > 0;

/** The store tells of a write before it returns, and so do the features that link records by what they hold. */
function takingIn<Result>(write: () => Result): Result {
  takes += 1;
  try {
    return write();
  } finally {
    takes -= 1;
  }
}

/** Who made a record that doesn't tell; the store would take this user for it. */
function makerOf(app: App, sender: string): Partial<AnyRecord> {
  const { name, email } = app.use(teammates).knownMembers()[sender] ?? {};
  return { createdByInstallId: sender, createdBy: name || email || sender };
}

/** A colleague may name a record that was merged into another before their change came. */
function inPlace({ use }: App, field: string, value: unknown): unknown {
  const heirOf = (id: unknown): unknown => (typeof id === 'string' ? use(heirs)(id) : id);
  if (field.endsWith('Ids') && Array.isArray(value)) return [...new Set(value.map(heirOf))];
  return field.endsWith('Id') ? heirOf(value) : value;
}

/** The values of the fields that are taken, as they are stored here. */
function valuesOf(app: App, f: FieldsChange['f'], taken: readonly string[]): FieldsChange['f'] {
  // A record travels whole among colleagues, so the lists of its type come too.
  const fields = Object.fromEntries(taken.map((field) => [field, inPlace(app, field, _shareReadValue('', field, f[field]))]));
  // It bears the name of its account, too.
  const account = fields['companyId'] !== f['companyId'] && app.store.get('company', String(fields['companyId']));
  if (account && fields['company']) fields['company'] = displayName('company', account);
  return fields;
}

const ofStage = new Set(['stage', 'stageEnteredAt', 'stageHistory', 'closedDay']);

/** Whose stage of a deal holds whatever the times say: of one who closed it, against a colleague who moved it on without knowing. */
function closerOf(type: string, record: AnyRecord | null, f: FieldsChange['f']): 'here' | 'there' | undefined {
  if (type !== 'opportunity' || !record || !('stage' in f)) return undefined;
  const [here, there]: Partial<Opportunity>[] = [record, { ...record, ...f }];
  if (isClosedUnheard(here!, there!)) return 'here';
  return isClosedUnheard(there!, here!) ? 'there' : undefined;
}

/** Of two who brought the same record in from another CRM, the same one is its owner everywhere. */
function isSendersToo(record: AnyRecord | null, { f, by, of }: FieldsChange, sender: string, { installId }: RecSyncView): boolean {
  const isOwn = record?.createdByInstallId === installId && !record.syncedFromInstall;
  const isWholeOfTheirs = 'createdAt' in f && !by && !of;
  return isOwn && isWholeOfTheirs && Boolean(record['source']) && record['source'] === f['source'] && sender < installId;
}

interface Applied {
  /** As it was before, and as it is stored now. */
  record: AnyRecord | null;
  stored: AnyRecord;
  /** What was taken of the change. */
  fields: FieldsChange['f'];
  times: FieldsChange['ft'];
  isHandedOver: boolean;
  isBack: boolean;
  /** Whether something that the sender doesn't know of was written here later. */
  isAhead: boolean;
}

/** Whether a change leaves a record to its maker alone, as a task that is to be done again or a note about nothing any more. */
function isOwnAgain(type: string, before: AnyRecord, now: AnyRecord): boolean {
  if (!isOwnTask(type, now)) return isAboutNothing(type, now) && !isAboutNothing(type, before);
  return !before.syncedFromInstall && (!isOwnTask(type, before) || isTakenFrom(type, before, now));
}

/** Tells those of a change who can't have it from its sender. */
function tellOthers(app: App, incoming: FieldsChange, applied: Applied, sender: string, view: RecSyncView): void {
  const { type, rid, t } = incoming;
  const { record, stored, fields, times, isHandedOver, isBack, isAhead } = applied;
  const sendWhole = (aud: Audience, of?: string): unknown => aud && _rsQueueRecord(app, type, stored, aud, view, { of });
  // What was sent from here has reached them.
  if (sender === view.installId) return;
  if (record && isOwnAgain(type, record, stored))
    return takeBack(app, { action: 'update', table: type, record: stored, previous: record, actor: 'sync' }, view);
  if (isOwnTask(type, stored)) return;
  // Whoever looks after its new account, the sender too, may lack what came here meanwhile; a task that was done is new to most.
  if (record && !stored.syncedFromInstall && (isRefiled(app, type, record, stored) || isOwnTask(type, record)))
    return void sendWhole(view.on ? _rsAudOf(app, type, stored, view) : undefined);
  // Some may lack it, so all of it goes.
  if (stored.syncedFromInstall || (record && isAboutNothing(type, record) && !isAboutNothing(type, stored))) {
    const informed = isAhead ? undefined : sender;
    return void sendWhole(passedOnTo(app, type, stored, informed, view), informed);
  }
  if (isHandedOver || !(record || isBack)) return;
  const aud = passedOnTo(app, type, stored, sender, view, incoming.aud === 'org' ? _rsAudOf : hadBy);
  if (aud) _rsQueue(app, { k: 'rec', type, rid, f: fields, ft: times, t, aud, of: sender });
}

/** A list of the user's that is later than a colleague's, written without knowing of it, gets what is new in theirs and goes to everyone again. */
async function keepBoth(app: App, type: TableName, { rid, f, ft }: FieldsChange, isOpen: (field: string) => boolean): Promise<void> {
  for (const [field, join] of keptListsOf(app, type)) {
    const record = app.store.get(type, rid) as AnyRecord | null;
    const clock = _rsClockGet(app, type, rid);
    const [theirs = 0, own = 0, since = Infinity] = [ft[field], clock?.f[field], clock?.seen?.[field]];
    if (!record || record.teamSyncOff || !clock || theirs <= since || theirs >= own || !isOpen(field)) continue;
    _rsClockPut(app, type, rid, { ...clock, seen: { ...clock.seen, [field]: theirs } });
    await app.store.patch(type, rid, { [field]: join(record[field], f[field], since, record) }, { actor: 'system', onlyChanges: true });
  }
}

/** Only a record that is sent whole carries when it was made, and tells for whom it is. */
const isWhole = ({ f }: FieldsChange): boolean => 'createdAt' in f;

/** A part of a record that was deleted here would be a torso. */
function isPartOfDeleted(app: App, change: FieldsChange): boolean {
  const { type, rid } = change;
  const isDeleted = Boolean(_rsClockGet(app, type, rid)?.deletedAt) && !app.store.get(type as TableName, rid);
  return isDeleted && !isWhole(change);
}

/** A record that was deleted here comes back only with what was written since; else its sender is told of the deletion. */
function staysDeleted(app: App, { type, rid, ft, aud }: FieldsChange, clock: Clock, sender: string): boolean {
  const { deletedAt = 0, erased, under } = clock;
  const heir = app.use(heirs)(rid);
  // A merge holds for whoever wrote in it meanwhile, but not where its keeper shares it again.
  const isMerged = heir !== rid && app.store.get(type as TableName, heir) !== null;
  const isLater = (time = 0): boolean => time > deletedAt;
  if (!erased && (isMerged ? isLater(ft['createdAt']) : Object.values(ft).some(isLater))) return false;
  // Whoever sent it here alone, or has it of others than those who were told, may not have heard that it was deleted since.
  if (aud !== 'org' || under) _rsQueue(app, { k: 'del', type, rid, t: deletedAt, aud: [sender], erased, ...(isMerged && { into: heir }) });
  return true;
}

/** When the fields of a record here were written. */
function timesHere(record: AnyRecord | null, clock: Clock | null): Record<string, number> {
  return record && !clock ? Object.fromEntries(Object.keys(record).map((field) => [field, timeOf(record)])) : (clock?.f ?? {});
}

/** The fields of a change that hold against what stands here. */
function winning(
  record: AnyRecord | null,
  held: Record<string, number>,
  { type, f, ft }: FieldsChange,
  sender: string,
  view: RecSyncView,
): string[] {
  const closer = closerOf(type, record, f);
  return Object.keys(ft).filter((field) => {
    if (!isTaken(view, sender, field)) return false;
    // What the hub sets holds as it does there.
    if (closer && ofStage.has(field) && !view.hubFields.includes('stage')) return closer === 'there';
    const [now = 0, then = -1] = [ft[field], record ? held[field] : -1];
    return now > then || (now === then && wins(f[field], record?.[field]));
  });
}

const isUsersOwn = ({ own, rf }: FieldsChange, { installId }: RecSyncView): boolean => own === true && rf === installId;

/** Who looks after a record from now on, where the change says so. */
function newKeeper(
  record: AnyRecord | null,
  incoming: FieldsChange,
  sender: string,
  view: RecSyncView,
): Pick<AnyRecord, 'syncedFromInstall'> | undefined {
  // What a lost computer had shared with the one that replaces it belongs to that.
  if (record?.syncedFromInstall && isUsersOwn(incoming, view)) return { syncedFromInstall: undefined };
  return isSendersToo(record, incoming, sender, view) ? { syncedFromInstall: sender } : undefined;
}

/** A record that is new here, as its maker's. */
function newHere(app: App, incoming: FieldsChange, sender: string, view: RecSyncView): AnyRecord {
  const { rid: id, by } = incoming;
  const maker = isInstallId(by) ? by : sender;
  const isMine = isUsersOwn(incoming, view) || maker === view.installId;
  return isMine ? { id } : { id, syncedFromInstall: maker, ...makerOf(app, maker) };
}

/** Its clock stands before the record: what the app writes there at once would else count as an edit of every field. */
async function storeWithClock(
  app: App,
  type: TableName,
  write: AnyRecord,
  clock: ClockFields,
  times: Record<string, number>,
): Promise<AnyRecord> {
  const before = _rsClockGet(app, type, write.id);
  _rsClockPut(app, type, write.id, clock);
  try {
    return (await takingIn(() => app.store.put(type, write, { actor: 'sync', onlyChanges: true, times }))) as AnyRecord;
  } catch (error) {
    if (before) _rsClockPut(app, type, write.id, before);
    else void app.store.remove('rec_clock', clockId(type, write.id));
    throw error;
  }
}

type Incoming = FieldsChange & { type: TableName };

/** A colleague's change in the terms of this install, which learns of the type and its fields by it; nothing where it isn't taken in. */
async function inOwnTerms(app: App, given: FieldsChange, view: RecSyncView): Promise<Incoming | undefined> {
  // Nor does its type come back, which the user may have deleted with it.
  if (isPartOfDeleted(app, given)) return undefined;
  await _rsEnsureType(app, given.type, given.def);
  await takeOwnFields(app, given);
  const { type, ...others } = inNewNames(app, given);
  return isTaking(app, type, view) ? { ...others, type } : undefined;
}

/** What stands here of a record that a colleague changed. */
interface Standing {
  record: AnyRecord | null;
  clock: Clock | null;
  /** When its fields were written. */
  held: Record<string, number>;
  /** It was deleted here, and comes back with the change. */
  isBack: boolean;
}

/** Nothing where the record takes no change. */
function standingOf(app: App, incoming: Incoming, sender: string): Standing | undefined {
  const { type, rid } = incoming;
  const record = app.store.get(type, rid) as AnyRecord | null;
  // Of a mail that was emptied at somebody's wish, colleagues may still have every word.
  if (record?.teamSyncOff || record?.['erased'] === true) return undefined;
  const clock = _rsClockGet(app, type, rid);
  const isBack = !record && Boolean(clock?.deletedAt);
  if (isBack && staysDeleted(app, incoming, clock!, sender)) return undefined;
  return { record, clock, held: timesHere(record, clock), isBack };
}

/** The clock of a record once these fields of a change were taken. */
function clockAfter({ record, clock, held }: Standing, incoming: Incoming, times: FieldsChange['ft'], now: AnyRecord): ClockFields {
  const seen = clock?.seen && Object.fromEntries(Object.entries(clock.seen).filter(([field]) => !(field in times)));
  const aud = isWhole(incoming) ? incoming.aud : clock?.aud;
  return { f: { ...(record ? held : {}), ...times }, seen, ...(now.syncedFromInstall && { aud }) };
}

/** Whether something that the sender of a change doesn't know of was written here later. */
const isAheadOf = ({ held }: Standing, incoming: Incoming): boolean =>
  Object.entries(held).some(([field, time]) => time > (incoming.ft[field] ?? (isWhole(incoming) ? 0 : Infinity)));

/** Sees to what happened around a record while it was gone. */
async function welcomeBack(
  app: App,
  type: TableName,
  stored: AnyRecord,
  clock: Clock | null,
  sender: string,
  view: RecSyncView,
): Promise<void> {
  // What colleagues wrote there meanwhile came here alone, and is theirs to see again.
  if (isAccount(type) && !stored.syncedFromInstall) await _rsQueueTree(app, type, stored.id);
  const other = clock?.instead ? (app.store.get(type, clock.instead) as AnyRecord | null) : null;
  if (other) await giveUp(app, type, other, { t: app.now(), sender, view, into: stored.id, wasChanged: true, isForAll: false });
}

async function applyFields(app: App, given: FieldsChange, sender: string, view: RecSyncView): Promise<boolean> {
  const incoming = await inOwnTerms(app, given, view);
  if (!incoming) return false;
  const { type, rid, f, ft } = incoming;
  await keepBoth(app, type, incoming, (field) => isTaken(view, sender, field));
  const standing = standingOf(app, incoming, sender);
  if (!standing) return false;

  const { record, clock, held, isBack } = standing;
  const taken = winning(record, held, incoming, sender, view);
  const keeper = newKeeper(record, incoming, sender, view);
  if (!(record ? taken.length : Object.keys(f).length) && !keeper) {
    // Its keeper may have shared it with fewer or more people since, and nothing else: what is done here goes on to those alone.
    if (clock && record?.syncedFromInstall === sender && isWhole(incoming)) _rsClockPut(app, type, rid, { ...clock, aud: incoming.aud });
    return false;
  }
  const [fields, times] = [valuesOf(app, f, taken), Object.fromEntries(taken.map((field) => [field, ft[field]!]))];
  const write = { ...(record ?? newHere(app, incoming, sender, view)), ...fields, id: rid, ...keeper };
  const stored = await storeWithClock(app, type, write, clockAfter(standing, incoming, times, write), times);
  const isHandedOver = keeper !== undefined && !stored.syncedFromInstall;
  const isAhead = isAheadOf(standing, incoming);
  tellOthers(app, incoming, { record, stored, fields, times, isHandedOver, isBack, isAhead }, sender, view);
  if (isBack) await welcomeBack(app, type, stored, clock, sender, view);
  if (!record) await returnTo(app, type, stored);
  return true;
}

async function applyLink(app: App, { k, a, b, t }: LinkMove, sender: string, view: RecSyncView): Promise<boolean> {
  const found = app.use(anyRecords).find([a, b]);
  const isOpen = [a, b].every((id) => found.has(id) && !found.get(id)!.record.teamSyncOff && isSyncable(app, found.get(id)!.type));
  const known = linkedAt(app, a, b);
  // Of two who link and part the same records without knowing of one another, the later one holds on both installs.
  if (!isOpen || t < known) return false;
  if (t > known) noteLinkedAt(app, a, b, t);
  if (app.store.getLinked(a).includes(b) === (k === 'link')) return false;
  await takingIn(() => app.store[k](a, b));
  const ends = [a, b].map((id) => found.get(id)!);
  const isPassedOn = ends.some(({ type, record }) => !_rsRootOf(app, type, record).rec.syncedFromInstall);
  const [one, other] = ends.map(({ type, record }) => _rsAudOf(app, type, record, view));
  const aud = view.on && isPassedOn && others(both(one, other), sender);
  if (aud) _rsQueue(app, { k, a, b, t, aud, of: sender });
  return true;
}

/** Whether the change did something here. A refusal by the record's own feature counts as nothing. */
export async function _rsApply(app: App, incoming: RecordChange, sender: string, view: RecSyncView): Promise<boolean> {
  try {
    if (incoming.k === 'rec') return await applyFields(app, incoming, sender, view);
    return await (incoming.k === 'del' ? applyDeletion(app, incoming, sender, view) : applyLink(app, incoming, sender, view));
  } catch (error) {
    app.log(`[recsync] a colleague’s change could not be stored: ${reasonOf(error)}`);
    return false;
  }
}

/** Whom a record reaches. */
import type { App } from '#core/server/app.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { Account } from '#book/companies/server/door.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { isGone, keeperNow } from '#team/organization/shared/organization.ts';
import type { Audience, RecordChange } from '../../shared/record-sync.ts';
import { _rsRootOf, _rsSideOk, clientsOf, isKept, type Root, type SideOf } from '../accounts.ts';
import { ownOnes, teammates } from '../door.ts';
import { _rsCfg, isInstallId, type RecSyncView } from '../view.ts';
import { isOwnTask, isSyncable } from './types.ts';
import { _rsClockGet } from './clocks.ts';

const mostNamed = 50;

/** What a user's choice means, with this install left out. */
export function _rsAudResolve(choice: unknown, { circle, installId }: Pick<RecSyncView, 'circle' | 'installId'>): Audience {
  if (choice === true) return 'org';
  const words = (Array.isArray(choice) ? choice : String(choice || '').split(',')).map((word) => String(word).trim());
  if (words.some((word) => word === 'org' || word === 'everyone')) return 'org';
  const named = new Set(words.flatMap((word) => (word === 'circle' ? circle : isInstallId(word) ? [word] : [])));
  named.delete(installId);
  return named.size ? [...named].slice(0, mostNamed) : undefined;
}

export const isChosen = (choice: unknown): boolean => choice !== undefined && choice !== null && choice !== '' && String(choice) !== '';

const keeperOf = (app: App, installId: string): string => keeperNow(app.use(teammates).knownMembers(), installId);

/**
 * Whom a choice reaches now. Whoever was chosen has it at each of their computers, those that came later among them, and so has
 * the user; who was chosen at a computer that was lost has another one.
 */
function reachedBy(app: App, choice: unknown, view: RecSyncView): Audience {
  const chosen = _rsAudResolve(choice, view);
  if (!Array.isArray(chosen)) return chosen;
  const { computersOf } = app.use(teammates);
  const reached = new Set([...chosen.map((id) => keeperOf(app, id)), view.installId].flatMap((id) => [id, ...computersOf(id)]));
  reached.delete(view.installId);
  return reached.size ? [...reached] : undefined;
}

export const subjects = ['companyId', 'partnerId', 'contactId', 'entityId', 'opportunityId', 'oppId', 'eventId'] as const;

const namesNothing = (type: string, record: AnyRecord): boolean =>
  (type === 'note' || type === 'activity') && !isChosen(record.shareWith) && !subjects.some((field) => record[field]);

/** A note or meeting of the user's that is about no record, such as a talk with one of the team, is theirs alone, on all their computers. */
export const isAboutNothing = (type: string, record: AnyRecord): boolean => !record.syncedFromInstall && namesNothing(type, record);

/** The same on each of these computers, whichever it was written on. */
export const isOwnAlone = (app: App, type: string, record: AnyRecord): boolean => namesNothing(type, record) && ownOnes(app)(record);

/** Whom a record reaches, by its account. What belongs to an account that is kept to oneself reaches nobody. */
export function _rsAudOf(app: App, table: string, record: AnyRecord, view: RecSyncView): Audience {
  const root = _rsRootOf(app, table, record);
  if (isKept(app, table, record, root)) return undefined;
  // A colleague's client is theirs to share; what is written of one's own goes to nobody whom that client doesn't.
  const own = clientsOf(app, root.type, root.rec).filter((person) => !person.syncedFromInstall);
  return own.reduce((aud, person) => both(aud, _rsAudOf(app, 'contact', person, view)), reachOf(app, table, record, root, view));
}

function reachOf(app: App, table: string, record: AnyRecord, { type, rec }: Root, view: RecSyncView): Audience {
  if (isChosen(rec.shareWith)) return reachedBy(app, rec.shareWith, view);
  if (rec.syncedFromInstall) {
    const keeper = keeperOf(app, rec.syncedFromInstall);
    // Nobody is left to pass changes on, so each goes straight to those who had the account.
    const had = isGone(app.use(teammates).knownMembers(), keeper) && _rsClockGet(app, type, rec.id)?.aud;
    return _rsAudResolve(had || [keeper], view);
  }
  if (!view.enabled) return undefined;
  return isAboutNothing(table, record) ? _rsAudResolve([...app.use(teammates).ownInstalls()], view) : reachedBy(app, view.defaultAud, view);
}

/** Whether an account reaches nobody for no other reason than that nobody was chosen for it. */
export const isForNobody = (app: App, type: string, rec: AnyRecord, view: RecSyncView): boolean =>
  _rsRootOf(app, type, rec).rec.id === rec.id && !reachOf(app, type, rec, { type, rec }, view);

/** Who may hear of work on an account: whoever has it, or else the user's usual colleagues. The hub and the managers do in any case, unless it is nobody. */
export function newsFor(app: App, { type, record }: Account): Audience {
  const view = app.use(_rsCfg)();
  if (isChosen(record.shareWith)) return reachedBy(app, record.shareWith, view);
  if (!record.syncedFromInstall) return reachedBy(app, view.defaultAud, view) ?? [];
  const aud = _rsClockGet(app, type, record.id)?.aud;
  return aud === 'org' ? aud : [keeperOf(app, record.syncedFromInstall), ...(aud ?? [])];
}

/** Who has a record as far as this install knows. What a colleague looks after goes to more people than to them. */
export function hadBy(app: App, type: string, record: AnyRecord, view: RecSyncView): Audience {
  const root = _rsRootOf(app, type, record);
  const aud = _rsAudOf(app, type, record, view);
  if (!root.rec.syncedFromInstall || !aud || aud === 'org') return aud;
  const known = _rsClockGet(app, root.type, root.rec.id)?.aud ?? [];
  return known === 'org' ? known : [...new Set([...aud, ...known])];
}

const isAtPartner = ({ partnerId, entityType }: AnyRecord): boolean => Boolean(partnerId) || entityType === 'partner';

/** Whether a write filed a record under another account. One that became a partner keeps its id, and whoever made it that looks after it. */
export function isRefiled(app: App, type: string, before: AnyRecord, now: AnyRecord): boolean {
  if (isAtPartner(before) !== isAtPartner(now)) return true;
  if (subjects.every((field) => before[field] === now[field])) return false;
  const [from, to] = [before, now].map((record) => _rsRootOf(app, type, record).rec.id);
  return from !== to;
}

/** Who may have a record: what the user made may have been everybody's before it got an account of a colleague. */
export function mayHave(app: App, type: string, record: AnyRecord, view: RecSyncView): Audience {
  const aud = leavesFor(app, type, record, view);
  if (!aud || aud === 'org' || !_rsRootOf(app, type, record).rec.syncedFromInstall) return aud;
  const more = record.syncedFromInstall ? [keeperOf(app, record.syncedFromInstall)] : (reachedBy(app, view.defaultAud, view) ?? []);
  return more === 'org' ? more : [...new Set([...aud, ...more])];
}

/** Whether two choices name the same people. */
export function _rsAudSame(a: unknown, b: unknown): boolean {
  const plain = (choice: unknown): string => {
    if (!isChosen(choice)) return '';
    const words = choice === true ? ['org'] : Array.isArray(choice) ? choice.map(String) : String(choice).split(',');
    return [...new Set(words.map((word) => word.trim().replace('everyone', 'org')))].toSorted().join();
  };
  return plain(a) === plain(b);
}

/** A note from the phone that waits to be filed may be about anything, its maker's own life too, and what an AI put up for review may never be. */
const isUnsettled = (type: string, record: AnyRecord): boolean =>
  (type === 'note' && record['mobileUnfiled'] === true) || isUnderReview(record);

/** What is its maker's alone for now, but for a task that they gave to a colleague. */
export const isStillOwn = (type: string, record: AnyRecord): boolean => isUnsettled(type, record) || isOwnTask(type, record);

/** What is still to be done is between whoever made it and the colleague to whom it was given by name. */
function othersOfTask(app: App, { syncedFromInstall, assignee }: AnyRecord): Audience {
  const { ownInstalls, installsNamed } = app.use(teammates);
  const isGivenHere = syncedFromInstall && !ownInstalls().has(syncedFromInstall);
  const others = isGivenHere ? [keeperOf(app, syncedFromInstall)] : installsNamed(assignee);
  return others.length ? others : undefined;
}

/** Whom a record of a type that is kept in step goes to now; nobody when it stays here. Throws when its side can't be told. */
export function leavesFor(app: App, type: string, record: AnyRecord, view: RecSyncView, sideOf?: SideOf): Audience {
  if (isUnsettled(type, record) || !_rsSideOk(app, type, record, sideOf)) return undefined;
  return isOwnTask(type, record) ? both(hadBy(app, type, record, view), othersOfTask(app, record)) : _rsAudOf(app, type, record, view);
}

/** The colleague who was given a task that never reaches them, for they don't have what it is about; empty for any other task. */
export function missedBy(app: App, task: AnyRecord, view: RecSyncView): string {
  const isGiven = isOwnTask('activity', task) && app.use(teammates).installsNamed(task['assignee']).length > 0;
  return isGiven && !leavesFor(app, 'activity', task, view) ? String(task['assignee']).trim() : '';
}

/** Whom a change that waits goes to by now: what it is about may be kept to oneself, of the user's own life, or for fewer people since. */
export function reachedNow(app: App, change: RecordChange): Audience {
  const record = change.k === 'rec' ? (app.store.get(tableName(change.type), change.rid) as AnyRecord | null) : null;
  if (!record || change.k !== 'rec') return change.aud;
  const { type, aud } = change;
  if (isKept(app, type, record) || !_rsSideOk(app, type, record)) return undefined;
  return aud === 'org' && isSyncable(app, type) ? hadBy(app, type, record, app.use(_rsCfg)()) : aud;
}

/** Whether a change that waits is for those whom it names alone, and for no manager of theirs. */
export function isPrivate(app: App, change: RecordChange): boolean {
  const record = change.k === 'rec' ? (app.store.get(tableName(change.type), change.rid) as AnyRecord | null) : null;
  return Boolean(record && change.k === 'rec' && (isOwnAlone(app, change.type, record) || isOwnTask(change.type, record)));
}

/** Who gets one of two records. */
export function either(a: Audience, b: Audience): Audience {
  if (a === 'org' || b === 'org') return 'org';
  return a && b ? [...new Set([...a, ...b])] : (a ?? b);
}

/** Who gets both of two records. */
export function both(a: Audience, b: Audience): Audience {
  if (!a || !b) return undefined;
  if (a === 'org') return b;
  if (b === 'org') return a;
  const shared = a.filter((id) => b.includes(id));
  return shared.length ? shared : undefined;
}

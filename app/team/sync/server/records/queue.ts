/** The changes that wait for the next push. */
import type { App } from '#core/server/app.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { StoredFile } from '#mail/mailbox/shared/message.ts';
import { withoutBytes } from '#mail/mailbox/shared/slim-files.ts';
import type { FieldsChange, RecordChange } from '../../shared/record-sync.ts';
import { fieldsLeftOut } from '../accounts.ts';
import { _rsCfg, type RecSyncView } from '../view.ts';
import { either } from './audience.ts';
import { _rsFieldOk } from './fields.ts';
import { _RS_MAIL } from './types.ts';
import { _rsClockGet, _rsClockPut, clockId, timeOf } from './clocks.ts';

export function waitingKey(change: RecordChange): string {
  if (change.qid) return change.qid;
  return 'rid' in change ? clockId(change.type, change.rid) : [change.a, change.b].toSorted().join('|');
}

/** The files of a sent mail lie beside it, and stay on this computer: others only read what they were. */
function withoutFiles(change: RecordChange): RecordChange {
  if (change.k !== 'rec' || !_RS_MAIL.includes(tableName(change.type)) || !Array.isArray(change.f['attachments'])) return change;
  const attachments = (change.f['attachments'] as StoredFile[]).map((file) => (file.hasFile ? withoutBytes(file) : file));
  return { ...change, f: { ...change.f, attachments } };
}

/** Changes to one record merge until they leave; the latest says whom they go to. */
export function _rsQueue(app: App, given: RecordChange): void {
  const change = withoutFiles(given);
  const id = waitingKey(change);
  const before = app.store.get('rec_outbox', id)?.change;
  // What was merged goes behind the record that it was merged into, which may be new to colleagues.
  if (before && change.k === 'del') void app.store.remove('rec_outbox', id);
  void app.store.put('rec_outbox', { id, change: joined(before, change) });
}

function joined(before: RecordChange | undefined, change: RecordChange): RecordChange {
  if (before?.k === 'rec' && change.k === 'rec') return merged(before, change);
  if (before?.k !== 'del' || change.k !== 'del') return change;
  // Told to one colleague as well, it is still news for the others.
  return { ...change, aud: either(before.aud, change.aud)!, of: sameSource(before, change) };
}

/** Two changes to one record as one. */
export function merged(before: FieldsChange, change: FieldsChange): FieldsChange {
  // What the later change says of a field holds, also that it is gone.
  const f = Object.fromEntries(Object.entries(before.f).filter(([field]) => !(field in change.ft)));
  return { ...change, f: { ...f, ...change.f }, ft: { ...before.ft, ...change.ft }, of: sameSource(before, change) };
}

/** Whose change both pass on, and so need not hear of either. */
const sameSource = (before: RecordChange, change: RecordChange): string | undefined => (before.of === change.of ? change.of : undefined);

/** One record in full, each field at the time it was last written; false when none of its fields may travel. */
export function _rsQueueRecord(
  app: App,
  type: string,
  record: AnyRecord,
  aud: 'org' | string[],
  view: RecSyncView = app.use(_rsCfg)(),
  more: Partial<FieldsChange> = {},
): boolean {
  const t = timeOf(record);
  const clock = _rsClockGet(app, type, record.id);
  const known = clock?.f ?? {};
  const leftOut = fieldsLeftOut(app, type, record);
  const f = Object.fromEntries(Object.entries(record).filter(([field, value]) => !leftOut.has(field) && _rsFieldOk(view, field, value)));
  if (!Object.keys(f).length) return false;
  const gone = Object.keys(known).filter((field) => record[field] === undefined && _rsFieldOk(view, field, ''));
  const ft = Object.fromEntries([...Object.keys(f), ...gone].map((field) => [field, known[field] ?? t]));
  if (Object.keys(f).some((field) => !known[field]))
    _rsClockPut(app, type, record.id, { f: { ...known, ...ft }, seen: clock?.seen, aud: clock?.aud });
  _rsQueue(app, { k: 'rec', type, rid: record.id, f, ft, t, aud, by: record.syncedFromInstall, ...more });
  return true;
}

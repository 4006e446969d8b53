import { isDeepStrictEqual } from 'node:util';
import type { AnyRecord } from '#core/shared/records.ts';
import { isBehindTheScenes, pause } from '../pause.ts';
import type { Self } from '../self.ts';
import type { Incoming, Write, WriteOptions } from '../store.ts';
import { inWords } from '../trouble.ts';
import { auditRow, makePrune } from './audit.ts';
import { makeCheckpointer } from './checkpoint.ts';
import type { Database } from './database.ts';
import type { KeptReads } from './kept.ts';
import { stamp } from './stamp.ts';
import type { Stamps } from './stamps.ts';
import type { RecordTable, Tables } from './tables.ts';

export interface WriteSettings {
  /** Tables without audit rows, of which `onWrite` hears nothing. */
  unaudited?: readonly string[];
  self?(): Self;
  /** Gives a record its shape before it is stored; what it throws refuses the write. */
  beforeWrite?(incoming: Incoming): void;
  /** Called once a write stands; must not throw. */
  onWrite?(write: Write): void;
  log?(line: string): void;
}

export interface Writer {
  put(type: string, record: AnyRecord, options?: WriteOptions): Promise<AnyRecord>;
  patch(type: string, id: string, fields: object, options?: WriteOptions): Promise<AnyRecord | null>;
  remove(type: string, id: string, options?: WriteOptions): Promise<void>;
  shape(type: string, fields: object): AnyRecord;
  /** Counts a write that came by a side door, so that the log never fills up behind its back. */
  wrote(): void;
  /** Ends the housekeeping that writes leave behind. */
  stop(): void;
}

/** Routes take any table's name, and what the log tells must hold. */
function keepLog(type: string): void {
  if (type === 'audit_log') throw new Error('The audit log is written by the app alone.');
}

const nobody: Self = { installId: '', name: '', email: '' };

/** The only way for a record into the store. */
export function makeWriter(db: Database, tables: Tables, kept: KeptReads, stamps: Stamps, settings: WriteSettings): Writer {
  const { self = () => nobody, beforeWrite, onWrite, log } = settings;
  const unaudited = new Set(['audit_log', ...(settings.unaudited ?? [])]);
  const checkpointer = makeCheckpointer(db.name);
  const prune = makePrune(db, () => tables.bump('audit_log'));
  tables.ensure('audit_log');
  const transaction = db.transaction((work: () => unknown) => work()) as <Result>(work: () => Result) => Result;
  function inOne<Result>(type: string, work: () => Result): Result {
    try {
      stamps.move(type);
      return transaction(work);
    } catch (error) {
      throw inWords(error);
    }
  }

  function _rawPut(table: RecordTable, record: AnyRecord): void {
    table.write(record.id, JSON.stringify(record));
    tables.bump(table.name);
    kept.written(table.name, record.id);
  }
  /** Stands with the write or not at all, but never stops it. */
  function audit(write: Write, installId: string, reason?: string): void {
    try {
      const row = auditRow(write, installId, reason);
      if (!row) return;
      _rawPut(tables.ensure('audit_log'), { ...row });
      prune.soon();
    } catch (error) {
      // A full disk takes back the write as well.
      if (!db.inTransaction) throw error;
      log?.(`[store] a write of ${write.table} has no audit row: ${error instanceof Error ? error.message : error}`);
    }
  }
  /** Null where only changes are to be written and there is none. */
  function writeNow(table: RecordTable, record: AnyRecord, { actor = '', reason, onlyChanges, times }: WriteOptions): Write | null {
    const previous = table.get(record.id) ?? undefined;
    const incoming: Incoming = { table: table.name, record, actor: actor || 'user', ...(previous && { previous }) };
    const writer = self();
    beforeWrite?.(incoming);
    if (onlyChanges && isDeepStrictEqual(record, previous)) return null;
    stamp(incoming, writer);
    const write: Write = { action: previous ? 'update' : 'create', ...incoming, ...(reason && { reason }), ...(times && { times }) };
    _rawPut(table, record);
    if (!unaudited.has(table.name)) audit(write, writer.installId, reason);
    return write;
  }

  /** `async` turns what fails into a refusal; the work itself is done when the call returns. */
  async function _safePut(type: string, sent: AnyRecord, options: WriteOptions = {}): Promise<AnyRecord> {
    if (!sent?.id) throw new Error('Record must have an id');
    keepLog(type);
    const record = { ...sent };
    if (typeof record.id !== 'string') record.id = String(record.id);
    const table = tables.ensure(type);
    const write = inOne(type, () => writeNow(table, record, options));
    if (!write) return record;
    checkpointer.wrote();
    if (!unaudited.has(type)) onWrite?.(write);
    // A job may write thousands of records, one after another.
    if (isBehindTheScenes()) await pause();
    return write.record;
  }

  return {
    put: _safePut,
    async patch(type, id, fields, options) {
      const stored = tables.find(type)?.get(id);
      return stored ? _safePut(type, { ...stored, ...fields, id }, options) : null;
    },
    async remove(type, id, options = {}) {
      keepLog(type);
      const table = tables.find(type);
      const record = unaudited.has(type) ? null : table?.get(id);
      const { actor = '', reason, into } = options;
      const told = { actor: actor || 'user', ...(reason && { reason }), ...(into && { into }) };
      const write: Write | undefined = record ? { action: 'delete', table: type, record, ...told } : undefined;
      inOne(type, () => {
        table?.remove(id);
        if (write) audit(write, self().installId, reason);
      });
      tables.bump(type);
      kept.removed(type, id);
      if (write) onWrite?.(write);
      if (isBehindTheScenes()) await pause();
    },
    shape(type, fields) {
      const record: AnyRecord = { id: '', ...fields };
      beforeWrite?.({ table: type, record, actor: 'user' });
      return record;
    },
    wrote: checkpointer.wrote,
    stop() {
      checkpointer.stop();
      prune.stop();
    },
  };
}

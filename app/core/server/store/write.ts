import type { AnyRecord } from '#core/shared/records.ts';
import type { Self } from '../self.ts';
import type { Incoming, Write, WriteOptions } from '../store.ts';
import { auditRow, makePrune } from './audit.ts';
import type { Database } from './database.ts';
import type { KeptReads } from './kept.ts';
import { stamp } from './stamp.ts';
import type { Tables } from './tables.ts';

export interface WriteSettings {
  /** Tables without audit rows, of which `onWrite` hears nothing. */
  unaudited?: readonly string[];
  self?(): Self;
  /** Gives a record its shape before it is stored; must not throw. */
  beforeWrite?(incoming: Incoming): void;
  /** Called once a write stands; must not throw. */
  onWrite?(write: Write): void;
  log?(line: string): void;
}

export interface Writer {
  put(type: string, record: AnyRecord, options?: WriteOptions): Promise<AnyRecord>;
  patch(type: string, id: string, fields: object, options?: WriteOptions): Promise<AnyRecord | null>;
  remove(type: string, id: string, options?: WriteOptions): Promise<void>;
  /** Ends the log's housekeeping. */
  stop(): void;
}

const nobody: Self = { installId: '', name: '', email: '' };

/** The only way for a record into the store. */
export function makeWriter(db: Database, tables: Tables, kept: KeptReads, settings: WriteSettings): Writer {
  const { self = () => nobody, beforeWrite, onWrite, log } = settings;
  const unaudited = new Set(['audit_log', ...(settings.unaudited ?? [])]);
  const prune = makePrune(db, () => tables.bump('audit_log'));
  const inOne = db.transaction((work: () => unknown) => work());

  function _rawPut(type: string, record: AnyRecord): void {
    tables.ensure(type).write(record.id, JSON.stringify(record));
    tables.bump(type);
    kept.written(type, record.id);
  }
  /** Stands with the write or not at all, but never stops it. */
  function audit(write: Write, reason?: string): void {
    try {
      const row = auditRow(write, self().installId, reason);
      if (!row) return;
      _rawPut('audit_log', { ...row });
      prune.soon();
    } catch (error) {
      log?.(`[store] a write of ${write.table} has no audit row: ${error instanceof Error ? error.message : error}`);
    }
  }

  /** `async` turns what fails into a refusal; the work itself is done when the call returns. */
  async function _safePut(type: string, sent: AnyRecord, options: WriteOptions = {}): Promise<AnyRecord> {
    if (!sent?.id) throw new Error('Record must have an id');
    const id = String(sent.id);
    const record: AnyRecord = Object.assign({ id }, sent, { id });
    const previous = tables.ensure(type).get(id) ?? undefined;
    const actor = options.actor || 'user';
    const incoming: Incoming = { table: type, record, actor, ...(previous && { previous }) };
    beforeWrite?.(incoming);
    stamp(incoming, self());
    if (unaudited.has(type)) {
      _rawPut(type, record);
      return record;
    }
    const write: Write = { action: previous ? 'update' : 'create', ...incoming };
    inOne(() => {
      _rawPut(type, record);
      audit(write, options.reason);
    });
    onWrite?.(write);
    return record;
  }

  return {
    put: _safePut,
    async patch(type, id, fields, options) {
      const stored = tables.find(type)?.get(id);
      return stored ? _safePut(type, { ...stored, ...fields, id }, options) : null;
    },
    async remove(type, id, options = {}) {
      const table = tables.find(type);
      const record = unaudited.has(type) ? null : table?.get(id);
      const write: Write | undefined = record ? { action: 'delete', table: type, record, actor: options.actor || 'user' } : undefined;
      inOne(() => {
        table?.remove(id);
        if (write) audit(write, options.reason);
      });
      tables.bump(type);
      kept.removed(type, id);
      if (write) onWrite?.(write);
    },
    stop: prune.stop,
  };
}

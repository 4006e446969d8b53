import { randomUUID } from 'node:crypto';
import type { AuditChange, AuditRow } from '#core/shared/audit.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { behindTheScenes, pause } from '../pause.ts';
import type { Write } from '../store.ts';
import type { Database } from './database.ts';

const mostChanges = 40;
/** Longer values, such as pictures, are cut in the log; they are compared whole. */
const longestText = 2000;
const stampedAlways = new Set(['updatedAt', 'updatedByInstallId']);

/** What the log keeps of a write; nothing for an update that changes nothing visible. */
export function auditRow(write: Write, installId: string, reason?: string): AuditRow | undefined {
  const { action, record } = write;
  const changes = changesOf(write);
  if (action === 'update' && !changes.length) return undefined;
  const now = new Date();
  return {
    id: `aud_${now.getTime().toString(36)}_${randomUUID().slice(0, 8)}`,
    t: now.toISOString(),
    installId,
    actor: write.actor,
    action,
    entityType: write.table,
    entityId: record.id,
    entityName: nameOf(record).slice(0, 140),
    changes,
    ...(reason && { reason: String(reason).slice(0, 80) }),
  };
}

function changesOf({ action, record, previous }: Write): AuditChange[] {
  const changes: AuditChange[] = [];
  if (action === 'delete') return changes;
  const gone = previous ? Object.keys(previous).filter((field) => !(field in record)) : [];
  for (const field of Object.keys(record).concat(gone)) {
    const change = changeOf(field, record[field], previous);
    if (change) changes.push(change);
    if (changes.length === mostChanges) break;
  }
  return changes;
}

function changeOf(field: string, after: unknown, previous: AnyRecord | undefined): AuditChange | undefined {
  const before = previous?.[field];
  if (before === after || (previous && stampedAlways.has(field))) return undefined;
  if (typeof before === 'object' && JSON.stringify(before) === JSON.stringify(after)) return undefined;
  const from = textOf(before);
  const to = textOf(after);
  return from === to ? undefined : { k: field, ...(previous && { from: cut(from) }), to: cut(to) };
}

/** A value as plain text: empty for what is missing or empty, and the same for equal values. */
function textOf(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (typeof value !== 'object') return String(value);
  if (value instanceof Date) return value.toJSON();
  return Object.keys(value).length ? JSON.stringify(value, sortKeys) : '';
}

function sortKeys(_key: string, value: unknown): unknown {
  if (!value || typeof value !== 'object' || Array.isArray(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}

function cut(text: string): string {
  return text.length > longestText ? `${text.slice(0, longestText)}…` : text;
}

function nameOf(record: AnyRecord): string {
  const { name, companyName, firstName, lastName, filename } = record;
  return String(name || companyName || [firstName, lastName].filter(Boolean).join(' ').trim() || filename || '');
}

const keptForMs = 180 * 24 * 60 * 60 * 1000;
const pruneEveryMs = 60 * 60 * 1000;
const pruneAfterMs = 5000;
const rowsAtOnce = 200;

/** The clock was moved by more than a day since this process began: by its word, half a year may be over in a moment. */
function hasClockLeapt(): boolean {
  return Math.abs(Date.now() - performance.timeOrigin - performance.now()) > 24 * 60 * 60 * 1000;
}

export interface Prune {
  /** Clears old rows a little later, at most once an hour. */
  soon(): void;
  stop(): void;
}

/** Clears the log of what is older than 180 days; `pruned` is called when there was any. */
export function makePrune(db: Database, pruned: () => void): Prune {
  let scheduledAt = -Infinity;
  let timer: NodeJS.Timeout | undefined;

  async function prune(): Promise<void> {
    if (hasClockLeapt()) return;
    const before = new Date(Date.now() - keptForMs).toISOString();
    const last = db.prepare<[], number>('SELECT max(rowid) FROM audit_log').pluck().get() ?? 0;
    const clear = db.prepare(`DELETE FROM audit_log WHERE rowid > ? AND rowid <= ? AND json_valid(data) AND json_extract(data, '$.t') < ?`);
    let cleared = 0;
    for (let from = 0; from < last && db.open; from += rowsAtOnce) {
      cleared += clear.run(from, from + rowsAtOnce, before).changes;
      await pause();
    }
    if (cleared) pruned();
  }
  return {
    soon() {
      const now = Date.now();
      if (now - scheduledAt <= pruneEveryMs) return;
      scheduledAt = now;
      timer = setTimeout(() => void behindTheScenes(prune).catch(() => {}), pruneAfterMs).unref();
    },
    stop: () => clearTimeout(timer),
  };
}

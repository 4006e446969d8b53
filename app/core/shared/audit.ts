import type { BaseRecord } from './records.ts';

export interface AuditChange {
  /** The field. */
  k: string;
  /** What it held, as text; absent when the record is new. */
  from?: string;
  to: string;
}

/** One audited write. */
export interface AuditRow extends BaseRecord {
  t: string;
  installId: string;
  actor: string;
  action: 'create' | 'update' | 'delete';
  entityType: string;
  entityId: string;
  entityName: string;
  changes: AuditChange[];
  reason?: string;
}

declare module './records.ts' {
  interface RecordTypes {
    audit_log: AuditRow;
  }
}

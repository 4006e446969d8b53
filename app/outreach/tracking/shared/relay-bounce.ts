import { counted } from '#core/shared/counted.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import { isRefusal } from './bounce.ts';
import type { RelayReport } from './hosted.ts';
import { hasLeft } from './replies.ts';

/** A failure for good, a delay, a person who has left their company, one who is out of office. */
export type ReportKind = 'hard' | 'soft' | 'left' | 'ooo';

export interface RelayOutcome {
  to: string;
  kind: ReportKind;
  /** Empty when nobody was found. */
  contactId: string;
  retargeted: boolean;
  exhausted: boolean;
  cancelled: number;
}

/** A report of the relay that was handled; its id is the token of the mail. */
export interface RelayBounce extends BaseRecord, RelayOutcome {
  auto: boolean;
  code: string;
  reason: string;
  subject: string;
  at: string;
  handledAt: string;
  /** Set once the user has cleared it. */
  fixedAt?: string;
  fixedVia?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    relay_bounce: RelayBounce;
  }
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The user gets no mail about addresses that failed at the relay. */
    bounceMailOff: boolean;
  }
}

export const codeOf = ({ status, code }: RelayReport): string => String(status || code || '');

/** Whether the server will not try again; the address may be right all the same. */
export const hasFailed = (report: RelayReport): boolean => codeOf(report).startsWith('5');

/** An address is given up only where the report says that it failed for good. */
export function classify(report: RelayReport): ReportKind {
  if (report.auto) return hasLeft(`${report.subject}\n${report.reason}`) ? 'left' : 'ooo';
  const code = codeOf(report);
  if (isRefusal(`${code} ${report.reason}`)) return 'soft';
  const isFinal = code ? hasFailed(report) : /unknown|no such|not (?:found|exist)|rejected|denied/i.test(report.reason ?? '');
  return isFinal ? 'hard' : 'soft';
}

/** The sentence that is written on the person. */
export function noteText(report: RelayReport, { to, kind, retargeted, exhausted, cancelled }: RelayOutcome): string {
  const reason = (report.reason ?? '').replace(/\s+/g, ' ').trim();
  const quoted = reason && ` — “${reason.slice(0, 220)}”`;
  const stopped = cancelled ? `, ${counted(cancelled, 'scheduled email')} cancelled` : '';
  if (kind === 'left') return `Auto-reply from ${to}: no longer with the company${quoted} — marked inactive${stopped}`;
  if (kind === 'ooo') return `Auto-reply from ${to}: out of office${quoted}`;
  const why = `${codeOf(report)} ${reason}`.trim().slice(0, 220);
  const next = retargeted ? ' — next address guess queued' : exhausted ? ` — marked undeliverable${stopped}` : '';
  return `${kind === 'soft' && !hasFailed(report) ? 'Delivery delayed to' : 'Email bounced:'} ${to}${why && ` (${why})`}${next}`;
}

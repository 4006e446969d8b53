import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** An ordered series of steps, mails for the most part, that people are enrolled in. */
export interface Sequence extends BaseRecord {
  name?: string;
  description?: string;
  steps?: { stepNum?: number }[];
  /** Left out of lists; it goes on for those who are enrolled. */
  archived?: boolean;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    sequence: Sequence;
  }
}

export const sequenceList: Route<{ includeArchived?: string }, { ok: true; sequences: Sequence[] }> = route('GET', '/api/sequences');

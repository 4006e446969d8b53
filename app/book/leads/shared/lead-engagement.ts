import type { Activity } from '#book/notes/shared/activity.ts';
import type { Email, EmailSend } from '#mail/mailbox/shared/message.ts';
import { _gatherContactComm, type ContactComm } from '#outreach/engagement/shared/contact-comm.ts';
import { addressesOf, opensAndClicks, type Addressed, type TrackedSend } from '#outreach/tracking/shared/engagement.ts';
import { _leadFieldHit, keyOf, type LeadScoring } from './lead-scoring.ts';

type Rows<Row> = ReadonlyMap<string, readonly Row[]>;
/** By record id, how often each thing happened. */
type Hits = ReadonlyMap<string, { readonly [key: string]: number }>;

/** Made once for a run over many leads, so that counting one costs only its own rows. Addresses are in lower case. */
export interface ScoringContext {
  scoring: LeadScoring;
  trkByAddr?: Rows<TrackedSend>;
  trkByCid?: Rows<TrackedSend>;
  mailByAddr?: Rows<Email | EmailSend>;
  mailByCid?: Rows<Email | EmailSend>;
  actByCid?: Rows<Activity>;
  actByType?: Hits;
  roomHits?: Hits;
  zoneHits?: Hits;
}

export interface LeadEngagement extends Pick<ContactComm, 'meetings' | 'activities' | 'touches'> {
  /** Tracked mails that a person opened, and those that only a machine did. */
  opens: number;
  opensSuspect: number;
  clicks: number;
  replies: number;
  sends: number;
  /** By the id of a rule, how often it hit; rules that never did are absent. */
  actionHits: { [ruleId: string]: number };
}

/** What a lead did, also under the id of the contact that it became. */
export function _leadEngFor(lead: Addressed & { id: string; contactId?: string }, context?: ScoringContext): LeadEngagement {
  const ids = [...new Set([lead.id, lead.contactId ?? ''])].filter(Boolean);
  const addresses = addressesOf(lead);
  function rowsOf<Row extends { id?: string }>(byAddress?: Rows<Row>, byId?: Rows<Row>): Row[] {
    const rows = [...addresses.flatMap((address) => byAddress?.get(address) ?? []), ...ids.flatMap((id) => byId?.get(id) ?? [])];
    return [...new Map(rows.map((row) => [row.id ?? row, row])).values()];
  }
  const mails = rowsOf(context?.mailByAddr, context?.mailByCid);
  const { inbound, outbound, meetings, activities, touches } = _gatherContactComm(lead, mails, rowsOf(undefined, context?.actByCid));

  const hitsBy = { activity: context?.actByType, room: context?.roomHits, zone: context?.zoneHits };
  const hits = (context?.scoring.actions ?? []).map(({ id, when }): [string, number] => {
    if (when.kind === 'field') return [id, Number(_leadFieldHit(lead, when))];
    return [id, ids.reduce((sum, one) => sum + (Number(hitsBy[when.kind]?.get(one)?.[keyOf(when)]) || 0), 0)];
  });
  return {
    ...opensAndClicks(rowsOf(context?.trkByAddr, context?.trkByCid)),
    replies: inbound,
    sends: outbound,
    meetings,
    activities,
    touches,
    actionHits: Object.fromEntries(hits.filter(([, count]) => count > 0)),
  };
}

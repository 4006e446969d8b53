import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { newId } from '#core/shared/records.ts';
import { counted } from '#core/shared/counted.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { deals } from '../door.ts';
import { accountOf, type Opportunity } from '../../shared/opportunity.ts';

declare module '#book/notes/shared/activity.ts' {
  interface Activity {
    /** The deal that sits in its stage for too long, of a task to do something about it. */
    _staleOpp?: string;
    _derivedKind?: string;
  }
}
declare module '../../shared/opportunity.ts' {
  interface Opportunity {
    /** When the user deleted its task to move on. */
    staleTaskDroppedAt?: string;
  }
}

export interface StaleTasks {
  /** Keeps one open task on a deal that has been in its stage for so many days. */
  _ensureStaleOppTask(deal: Opportunity, days: number): Promise<void>;
  /** Closes it once the deal has moved. */
  _resolveStaleOppTask(oppId: string): Promise<void>;
}

export const staleTasks: Service<StaleTasks> = service('the tasks of stale deals');

/** So long in one stage, and the deal is to be moved on or parked. */
export const staleDays = 30;

const isOpen = ({ status }: Activity): boolean => status !== 'done' && status !== 'cancelled';
const settledAt = ({ completedAt, cancelledAt, updatedAt }: Activity): number =>
  Date.parse(completedAt || cancelledAt || updatedAt || '') || 0;

export function makeStaleTasks({ store, use, now, log }: App): StaleTasks {
  const tasksFor = (oppId: string): Promise<Activity[]> => store.find('activity', { _staleOpp: oppId });
  /** Several screens rate a deal at once: the task is written by the first of them alone. */
  const writing = new Map<string, Promise<void>>();

  async function write(deal: Opportunity, days: number): Promise<void> {
    // Whoever ticked the last one off, or deleted it, has parked the deal: it is let rest for as long as a stage may last.
    const since = now() - staleDays * 86_400_000;
    if (Date.parse(store.get('opportunity', deal.id)?.staleTaskDroppedAt ?? '') > since) return;
    if ((await tasksFor(deal.id)).some((task) => isOpen(task) || settledAt(task) > since)) return;
    const id = newId('Act-', 8);
    const name = displayName('opportunity', deal);
    const contact = store.get('contact', deal.contactId ?? '');
    await store.put('activity', {
      id,
      cardId: `Card-${id}`,
      type: 'activity',
      activityType: 'follow_up',
      status: 'open',
      subject: 'Update opportunity — getting stale',
      notes: `No stage movement on ${name ? `"${name}"` : 'this deal'} for ${counted(days, 'day')}. Advance the stage, or log why it is parked.`,
      dueDate: localDay(new Date(now())),
      companyId: accountOf(deal),
      // Whoever has changed companies since has the task on no page of theirs.
      contactId: contact && use(deals).isElsewhere(deal, contact) ? '' : (deal.contactId ?? ''),
      opportunityId: deal.id,
      _staleOpp: deal.id,
      _derivedKind: 'stale_opp',
    });
  }

  return {
    async _ensureStaleOppTask(deal, days) {
      if (!deal.id) return;
      const known = writing.get(deal.id);
      if (known) return known;
      const own = write(deal, days)
        .catch((error: Error) => log(`[deals] no task for a stale deal: ${error.message}`))
        .finally(() => writing.delete(deal.id));
      writing.set(deal.id, own);
      return own;
    },
    async _resolveStaleOppTask(oppId) {
      await writing.get(oppId);
      for (const { id } of (await tasksFor(oppId)).filter(isOpen)) {
        const done = { status: 'done', completedAt: new Date(now()).toISOString() };
        await store.patch('activity', id, done).catch((error: Error) => log(`[deals] a stale deal's task stays open: ${error.message}`));
      }
    },
  };
}

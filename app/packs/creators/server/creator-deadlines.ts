/** Makes a task of each date that could get a creator into trouble with a brand. */
import { counted } from '#core/shared/counted.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import type { Job } from '#ai/agents/server/door.ts';
import { dayFrom } from '#ai/agents/shared/days.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { due, isOpenDeal, type Deadline } from '../shared/deadlines.ts';

const kind = 'qvl.creator';
const WITHIN_DAYS = 3;

function when(days: number): string {
  if (days < 0) return `${counted(-days, 'day')} overdue`;
  return ['due today', 'due tomorrow'][days] ?? `due in ${days} days`;
}

function wordsFor({ kind: sort, label, rec, date }: Deadline): { subject: string; why: string[] } {
  const [party, number] = [firstText(rec, 'brand', 'name', 'id'), firstText(rec, 'invoiceNumber')];
  if (sort === 'invoice')
    return {
      subject: `Chase ${number ? `invoice ${number}` : 'the invoice'} — ${party}`,
      why: [
        `Invoiced ${firstText(rec, 'invoiceDate')}`.trim() + `, payment was due ${date}`,
        'A note or a call now keeps it friendly; it only gets harder',
      ],
    };
  if (sort === 'unpublished')
    return {
      subject: `Publish or reschedule: ${firstText(rec, 'name', 'id')}`,
      why: [`It is marked Scheduled for ${date} and that date has passed`, 'Either it went up and the status is stale, or it did not'],
    };
  return {
    subject: `${label} — ${party}`,
    why: [
      `${label} is ${date} and the deal is ${firstText(rec, 'status') || 'open'}`,
      'Tick it off on the Owed and due card, or move the date',
    ],
  };
}

function aboutOf({ kind: sort, rec, key, date }: Deadline): { entityType: string; entityId: string; stamp: string } {
  const entityType = sort === 'unpublished' ? 'content_piece' : 'brand_deal';
  return { entityType, entityId: rec.id, stamp: `creator:${entityType}:${rec.id}:${key}:${date}` };
}

export const creatorDeadlines: Job = {
  name: 'creatorDeadlines',
  kind,
  async *propose({ app: { store }, now, queue, looked }) {
    // A colleague's brands hear from them.
    const own = async (type: string) => (await store.find(tableName(type))).filter(({ syncedFromInstall }) => !syncedFromInstall);
    const [deals, pieces] = [await own('brand_deal'), await own('content_piece')];
    const deadlines = due(deals, pieces, dayFrom(now), WITHIN_DAYS);
    const open = deals.filter(isOpenDeal).length;
    if (deals.length || pieces.length)
      looked(open, `${counted(open, 'open deal')}, ${counted(deadlines.length, 'thing')} due within ${WITHIN_DAYS} days or past`);
    for (const deadline of deadlines) {
      const { rec, date, days } = deadline;
      const { stamp, ...about } = aboutOf(deadline);
      if (await queue.seen(stamp)) continue;
      const [who, { subject, why }] = [firstText(rec, 'name', 'id'), wordsFor(deadline)];
      yield {
        kind,
        stamp,
        ...about,
        who,
        title: `${subject} — ${when(days)}`,
        why,
        preview: { kind: 'text', text: `A task on ${who}, due ${date}: "${subject}". Moving the date or finishing the deal ends these.` },
        action: { type: 'create_task', ...about, subject, date, source: 'qvl-creator' },
      };
    }
  },

  isOver({ entityType, entityId, stamp }, { app: { store, now } }) {
    const held = isTableName(entityType) && store.get(entityType, entityId);
    const records = held ? [{ ...held }] : [];
    const [deals, pieces] = entityType === 'content_piece' ? [[], records] : [records, []];
    return !due(deals, pieces, dayFrom(now()), WITHIN_DAYS).some((deadline) => aboutOf(deadline).stamp === stamp);
  },
};

/** Marks who came to an event, and puts each into the mails that follow for them. */
import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { markAttendance } from '../shared/routes.ts';
import { eventRecords } from './door.ts';
import { attendanceChanged } from './evening/checkin.ts';
import { isMarked, markOne } from './marking.ts';
import { isHostedElsewhere } from './records.ts';

export const answerAttendance: Answered = answer(
  markAttendance,
  { recordId: z.string(), leadIds: z.array(z.string()), mode: z.enum(['attended', 'noshow', 'clear']) },
  async ({ recordId, leadIds, mode }, app) => {
    const found = app.use(eventRecords).byId(recordId);
    const event = found?.rec;
    if (!event) return refuse(404, 'That event is not on file any more.');
    let [marked, enrolled] = [0, 0];
    for (const id of new Set(leadIds)) {
      const lead = app.store.get('lead', id);
      if (lead?.eventId !== event.id) continue;
      marked += 1;
      if (!isMarked(lead, mode) && (await markOne(app, event, lead, mode))) enrolled += 1;
    }
    await attendanceChanged(app, found);
    return { ok: true, marked, enrolled, ...(isHostedElsewhere(app, event) && { elsewhere: true }) };
  },
);

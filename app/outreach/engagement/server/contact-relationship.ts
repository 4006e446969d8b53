import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { contactRelationship, type Touch } from '../shared/contact-relationship.ts';
import { _powerRating, _ratingFromMetrics, type CommunicationMetrics } from '../shared/ratings.ts';
import { levels, toneOf } from './standing.ts';
import { scheduledFor, touchesWith } from './touches.ts';

const day = 86_400_000;
/** What a person or the user did; an open or an answer by a machine says nothing of how well they know one another. */
const counted: ReadonlySet<Touch['type']> = new Set(['sent', 'in', 'meeting', 'activity']);

function metricsOf(touches: readonly Touch[], now: number): CommunicationMetrics {
  const own = touches.filter(({ type, attempt }) => counted.has(type) && !attempt);
  const count = (wanted: Touch['type']): number => own.filter(({ type }) => type === wanted).length;
  const last = own.at(-1);
  return {
    outbound: count('sent'),
    inbound: count('in'),
    meetings: count('meeting'),
    activities: count('meeting') + count('activity'),
    daysSinceLastTouch: last ? Math.max(0, Math.floor((now - Date.parse(last.date)) / day)) : null,
  };
}

export const answerContactRelationship: Answered = answer(contactRelationship, { contactId: z.string() }, async ({ contactId }, app) => {
  const { store, loadConfig, now } = app;
  const contact = store.get('contact', contactId);
  if (!contact) return refuse(404, 'This contact is not on file any more.');
  const [{ touches, notes }, scheduled] = await Promise.all([touchesWith(app, contact), scheduledFor(store, contactId)]);
  const rating = _ratingFromMetrics(metricsOf(touches, now()));
  const power = _powerRating(contact.jobTitle || contact.title, loadConfig().aiPersona);
  return { ok: true, rating, power, engagement: levels[rating.letter], toneLabel: toneOf(notes), touches, scheduled };
});

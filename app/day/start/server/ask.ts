import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { startAsk } from '../shared/ask.ts';

const dayMs = 86_400_000;
/** The whole of a text that asks for a day. */
const days: readonly [words: RegExp, away: number][] = [
  [/^(?:(?:my|the) day|today|what(?:['’]?s| is) (?:my|the) day(?: look)? like|what does (?:my day|today) look like)\??$/i, 0],
  [/^(?:tomorrow|what(?:['’]?s| is) tomorrow(?: look)? like|what does tomorrow look like)\??$/i, 1],
];

export const answerAsk: Answered = answer(startAsk, { q: z.string() }, ({ q }, { now }) => {
  const text = q.trim();
  if (/^(?:home|start)$/i.test(text)) return { ok: true, view: 'home' as const };
  const day = days.find(([words]) => words.test(text));
  if (!day) return refuse(404, 'That is a question for the assistant.');
  return { ok: true, view: 'day' as const, date: localDay(new Date(now() + day[1] * dayMs)) };
});

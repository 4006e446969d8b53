import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { Target } from '#core/page/meant-for.ts';
import { counted } from '#core/shared/counted.ts';
import { _evDateOf } from '#day/calendar/shared/event-clock.ts';
import { heldEvent, nextEvent } from '../../shared/next-event.ts';
import { isEventType } from './open-page.ts';

/** A new day for an event that has taken place is mostly that of the next one: gives that event once it is made. */
export async function offerNext(type: string, recordId: string, changes: object): Promise<Target | undefined> {
  const hasDay = Object.values(changes).some((date) => typeof date === 'string' && _evDateOf({ date }));
  if (!hasDay || !isEventType(type)) return undefined;
  const answer = await ask(heldEvent, { recordId, changes: { ...changes } });
  if (!answer.ok || !answer.held) return undefined;
  const { name, when, guests } = answer.held;
  const lines = [`“${name}” took place on ${when}, with ${counted(guests, 'guest')}. They stay with it, and the new one starts with none.`];
  if (!(await on.showConfirm('Is this the next event?', lines, 'Make a new event', 'Move this one'))) return undefined;
  const made = await ask(nextEvent, { recordId });
  return made.ok ? made : { error: `The new event was not made: ${made.error}` };
}

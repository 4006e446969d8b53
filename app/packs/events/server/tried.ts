import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';

/** What a route answers, a thrown sentence included. */
export function tried<Answer>(asked: Promise<Answer | Refused>): Promise<Answer | Refused> {
  return asked.catch((error: unknown): Refused => ({ ok: false, error: reasonOf(error) }));
}

export const isRefused = (answered: object): answered is Refused => 'ok' in answered && answered.ok === false;

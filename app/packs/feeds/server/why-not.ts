import { causeOf, reasonOf } from '#core/server/trouble.ts';

/** What to tell of a pull that failed: the network's own words where it was that. */
export function whyNot(error: unknown): string {
  if ((error as Error | undefined)?.name === 'TimeoutError') return 'It took too long to answer.';
  return error instanceof TypeError ? causeOf(error) : reasonOf(error);
}

import { reasonOf } from '#core/server/trouble.ts';

/** What to tell of a pull that failed. */
export function whyNot(error: unknown): string {
  if ((error as Error | undefined)?.name === 'TimeoutError') return 'It took too long to answer.';
  return reasonOf(error);
}

import { refuse, type Reply } from './reply.ts';
import { reasonOf } from './trouble.ts';

/** What some work answers; where it fails, the sentence of its error goes back to the screen as it is. `failed` is told too, for the log. */
export async function orRefusal<Answer>(
  work: () => Answer | Promise<Answer>,
  failed?: (sentence: string) => void,
): Promise<Answer | Reply> {
  try {
    return await work();
  } catch (error) {
    failed?.(reasonOf(error));
    return refuse(400, reasonOf(error));
  }
}

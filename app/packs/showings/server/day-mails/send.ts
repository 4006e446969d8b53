import type { App } from '#core/server/app.ts';
import { sending } from '#mail/mailbox/server/door.ts';

export interface DayMail {
  /** The contact it is for. */
  key: string;
  /** Marks what it says. */
  stamp: string;
  to: string;
  subject: string;
  text: string;
  html: string;
}
type Marks = 'feedbackSent' | 'summarySent';

/** One mail after the other; whoever was reached is marked at once, so that a second press writes to nobody twice. */
export async function sendAll(
  app: App,
  dayId: string,
  marks: Marks,
  mails: readonly DayMail[],
): Promise<{ sent: number; failed: string[] }> {
  const failed: string[] = [];
  for (const { key, stamp, to, ...message } of mails) {
    const answer = await app.use(sending)._sendEmailDirect(app.loadConfig(), { ...message, to: [to] });
    if (!answer.ok) failed.push(`${to}: ${answer.error}`);
    // What may have gone out is not sent again.
    if (!answer.ok && answer.outcome !== 'unknown') continue;
    const sent = { ...app.store.get('showing_day', dayId)?.[marks], [key]: stamp };
    await app.store.patch('showing_day', dayId, { [marks]: sent }, { actor: 'system' });
  }
  return { sent: mails.length - failed.length, failed };
}

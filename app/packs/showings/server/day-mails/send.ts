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

async function mark({ store }: App, dayId: string, marks: Marks, key: string, stamp: string | undefined): Promise<void> {
  const { [key]: _, ...others } = store.get('showing_day', dayId)?.[marks] ?? {};
  await store.patch('showing_day', dayId, { [marks]: { ...others, ...(stamp !== undefined && { [key]: stamp }) } }, { actor: 'system' });
}

/** One mail after the other. Each is marked before it goes, so that neither a second press nor a stop of the app sends it twice. */
export async function sendAll(
  app: App,
  dayId: string,
  marks: Marks,
  mails: readonly DayMail[],
): Promise<{ sent: number; failed: string[]; note?: string }> {
  const [failed, held]: [string[], string[]] = [[], []];
  for (const { key, stamp, to, ...message } of mails) {
    const before = app.store.get('showing_day', dayId)?.[marks]?.[key];
    await mark(app, dayId, marks, key, stamp);
    const answer = await app.use(sending)._sendEmailDirect(app.loadConfig(), { ...message, purpose: 'outreach', to: [to] });
    if (!answer.ok) (answer.outcome === 'held' ? held : failed).push(`${to}: ${answer.error}`);
    // What may have gone out is not sent again.
    if (!answer.ok && answer.outcome !== 'unknown') await mark(app, dayId, marks, key, before);
  }
  const sent = mails.length - failed.length - held.length;
  return { sent, failed, ...(held.length > 0 && { note: `Not written to: ${held.join('; ')}` }) };
}

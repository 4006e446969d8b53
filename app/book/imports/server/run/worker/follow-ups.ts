import { count, host, say } from './link.ts';

export async function followUps(withTodays: boolean): Promise<void> {
  const { sent, drafted, failed, waiting } = await host.sendDue(withTodays);
  count('emails', sent + drafted);
  count('errors', failed);
  if (sent) say(`Follow-ups sent: ${sent}.`, 'ok');
  if (drafted) say(`Follow-ups written to out/, because no mailbox is set up: ${drafted}.`, 'ok');
  if (waiting) say(`Follow-ups that stay in the queue for now: ${waiting}.`);
  if (failed) say(`Follow-ups that could not be sent: ${failed}. The Scheduled queue says why.`, 'error');
  if (!(sent + drafted + waiting + failed)) say('No follow-up is due.', 'ok');
}

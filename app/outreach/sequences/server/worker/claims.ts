/** A claim that outlives its send, because the app was ended or the connection broke: did the message go? */
import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { mailSync, sending } from '#mail/mailbox/server/door.ts';
import { timeOf, wasSent, type Email } from '#mail/mailbox/shared/message.ts';
import { isHostOf } from '#mail/mailbox/shared/providers.ts';
import { trackedSends } from '#outreach/tracking/server/door.ts';
import { minuteMs } from '../../shared/schedule.ts';
import { cutShort, type Claim, type ScheduledEmail } from '../../shared/scheduled-email.ts';
import { sendQueue, type Verdict } from '../door.ts';
import { aboutOf } from './deliver.ts';
import { fileSent, noteFinish } from './file-sent.ts';

/** How long a provider may take to show a message in its Sent folder. */
const filingMs = 5 * minuteMs;

/** Other servers leave it to the mail program to keep a copy: there, an empty Sent folder proves nothing. */
function keepsSentMail({ use }: App, config: Config): boolean {
  const { method, provider } = use(sending)._resolveSendMethod(config);
  return method === 'smtp' ? isHostOf('google', provider?.host ?? '') || isHostOf('microsoft', provider?.host ?? '') : method !== '';
}

/** Some providers give a message an id of their own, so its subject and time count too. */
async function sentCopy({ store }: App, { at, to = '', subject, messageId }: Claim): Promise<Email | undefined> {
  const isIt = (mail: Email): boolean =>
    mail.messageId === messageId || (mail.subject === subject && Date.parse(timeOf(mail)) > Date.parse(at) - minuteMs);
  return (await store.find('email', { addr: to.toLowerCase() })).find((mail) => wasSent(mail) && isIt(mail));
}

async function fileCopy(app: App, row: ScheduledEmail, { to = '', subject = '', tracked }: Claim, copy: Email): Promise<void> {
  const { messageId = '', from = '', accountEmail = '', html = '', body: bodyText = '' } = copy;
  const via = app.use(sending)._resolveSendMethod(app.loadConfig()).method;
  const send = { to, subject, messageId, from, accountEmail, html, bodyText, via, sentAt: timeOf(copy) };
  await fileSent(app, row, { ...send, ...(tracked && { trackId: tracked.token }) });
  await app.use(trackedSends)._trackRecordSend(tracked, { ...aboutOf(row), ...send });
  await noteFinish(app, row);
}

/** What became of messages that were being sent when the server stopped. To be called while nothing is being sent. */
export async function judgeClaims(app: App, claims: readonly (Claim | undefined)[]): Promise<Verdict[]> {
  const config = app.loadConfig();
  const sync = claims.some((claim) => claim?.messageId) ? await app.use(mailSync)._inboxSyncAll(config) : undefined;
  const verdicts: Verdict[] = [];
  for (const claim of claims) {
    const copy = claim?.messageId ? await sentCopy(app, claim) : undefined;
    if (!claim?.leaving) verdicts.push({ was: 'unsent' });
    else if (copy) verdicts.push({ was: 'sent', copy });
    else if (claim.messageId && sync?.busy) verdicts.push({ was: 'open' });
    else if (claim.messageId && keepsSentMail(app, config))
      verdicts.push({ was: sync?.sent.ok && app.now() - Date.parse(claim.at) > filingMs ? 'unsent' : 'open' });
    else verdicts.push({ was: 'unknown' });
  }
  return verdicts;
}

/** To be called while nothing is being sent. A claim that can't be judged yet stays for the next call. */
export async function settleClaims(app: App): Promise<void> {
  const { store, use } = app;
  const settle = ({ id }: ScheduledEmail, fields: Partial<ScheduledEmail>): Promise<unknown> =>
    use(sendQueue).change(id, ['processing'], { claim: undefined, ...fields });
  const claimed = await store.find('scheduled_email', { status: 'processing' });
  const verdicts = await judgeClaims(
    app,
    claimed.map(({ claim }) => claim),
  );

  for (const [at, row] of claimed.entries()) {
    const [{ claim }, verdict] = [row, verdicts[at]];
    if (verdict?.was === 'unsent') await settle(row, { status: 'pending' });
    else if (verdict?.was === 'sent' && claim) await fileCopy(app, row, claim, verdict.copy);
    else if (verdict?.was === 'unknown') {
      await settle(row, { status: 'error', error: cutShort, processedAt: new Date(app.now()).toISOString() });
      // Should it have arrived, its unsubscribe link must work.
      await use(trackedSends)._trackRecordSend(claim?.tracked, {
        ...aboutOf(row),
        to: claim?.to ?? '',
        subject: claim?.subject ?? '',
        via: 'smtp',
      });
    }
  }
}

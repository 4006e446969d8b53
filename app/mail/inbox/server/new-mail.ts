import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { _mailAcctSide } from '#mail/mailbox/shared/mailbox-side.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';

/** Tells the windows of a mail that has come, whichever sync brought it. */
export const newMail: Service<(mail: Email) => void> = service('the news of new mail');

/** What one sync brings is one piece of news. */
const gatherMs = 400;
/** A mailbox that is connected brings its past along. */
const oldestNewsMs = 24 * 3_600_000;

export function makeNewMail(app: App): (mail: Email) => void {
  // A mail's time has whole seconds.
  const startedAt = Math.floor(app.now() / 1000) * 1000;
  let gathered: Email[] = [];

  function tell(): void {
    const config = app.loadConfig();
    const newestFirst = gathered.toSorted((a, b) => Date.parse(b.date ?? '') - Date.parse(a.date ?? ''));
    gathered = [];
    app.broadcast({ type: 'mail_new', mails: newestFirst.map((mail) => ({ id: mail.id, side: _mailAcctSide(mail, 'in', config) })) });
  }
  return (mail) => {
    const isNews = Date.parse(mail.date ?? '') >= Math.max(startedAt, app.now() - oldestNewsMs);
    if (!isNews || !mail.inboxUnread || mail.inboxHidden) return;
    if (!gathered.length) app.after('the news of new mail', gatherMs, tell);
    gathered.push(mail);
  };
}

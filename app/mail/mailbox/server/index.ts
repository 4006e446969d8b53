import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { syncRoute } from '../shared/sync.ts';
import { makeAccountMail } from './account-mail.ts';
import { makeAllMail } from './all-mail.ts';
import {
  accountMail,
  allMail,
  crmSignIns,
  googleCalendar,
  inboxLists,
  mailFiles,
  mailFiling,
  mailIndex,
  mailReading,
  mailSync,
  messageFiles,
  recentWrites,
  sending,
  tokens,
  writeBack,
} from './door.ts';
import { draftTool } from './drafts/draft-tool.ts';
import { draftSender, makeDraftSender, outlookDraftRoutes } from './drafts/outlook-drafts.ts';
import { makeMailFiles } from './files/mail-files.ts';
import { keepFormerAddresses } from './former-address.ts';
import { diagnosisRoutes } from './filing/diagnosis.ts';
import { makeMailFiling } from './filing/filing.ts';
import { freeBusy, listEvents } from './gmail/calendar.ts';
import { gmailRoutes } from './gmail/connect.ts';
import { watchMailboxes } from './imap/watch.ts';
import { makeInboxLists } from './lists/inbox-lists.ts';
import { indexKeeper, makeIndexKeeper } from './mail-index/keeper.ts';
import { makeCrmSignIns, makeTokens, signInRoutes } from './oauth/sign-ins.ts';
import { compose } from './send/compose.ts';
import { withPictureParts } from './send/file-pictures.ts';
import { sendersOf } from './send/send-direct.ts';
import { makeSending, sendingRoutes } from './send/sending.ts';
import { importRoutes } from './import/routes.ts';
import { recordMailRoutes } from './record-mail.ts';
import { answerEmailDetail } from './reading/email-detail.ts';
import { _imapParseMessage, fromFile, textOfHtml } from './mime/parse-message.ts';
import { _emlStripHtml, plainOf } from './mime/strip-html.ts';
import { signatureCutter } from './reading/marked-signatures.ts';
import { readMessageFile } from './mime/message-file.ts';
import { _emlBestBody } from './reading/eml-body.ts';
import { answerMailHtml, shownHtml, wholeText, wordsOf } from './reading/mail-html.ts';
import { makeNotPersons } from './reading/not-persons.ts';
import { _sanitizeEmailHtml } from './reading/safe-html.ts';
import { makeMailSync } from './sync/driver.ts';
import { makeRecentWrites } from './write-back/recent.ts';
import { makeWriteBack } from './write-back/write-back.ts';

const pollEveryMs = 5 * 60_000;

/** The mail of somebody who was deleted is that of their address again. */
async function leavePerson({ store }: App, contactId: string): Promise<void> {
  for (const table of ['email', 'email_send'] as const)
    for (const { id } of await store.find(table, { contactId }))
      await store.patch(table, id, { contactId: undefined }, { actor: 'system', reason: 'contact deleted' });
}

/** The fields by which the mails of a record are found. */
const marks = ['companyId', 'contactId', 'contactEmail', 'addr', 'email', 'messageId'];

/** What is kept of mails beside their records. */
const besideMail = ['_mail_places', '_mail_pending', '_mail_left_out', '_mail_writes', '_mail_files', '_mx_mail', '_mx_addr', '_mx_to'];

export const mailbox: ServerFeature = {
  services: [
    provide(allMail, makeAllMail),
    provide(accountMail, makeAccountMail),
    provide(mailFiling, makeMailFiling),
    provide(indexKeeper, makeIndexKeeper),
    provide(mailIndex, (app) => app.use(indexKeeper)),
    provide(inboxLists, makeInboxLists),
    provide(draftSender, makeDraftSender),
    provide(mailFiles, makeMailFiles),
    provide(mailReading, (app) => ({
      _sanitizeEmailHtml,
      _emlBestBody,
      textOfHtml,
      plainOf,
      wholeText,
      wordsOf,
      _emlStripHtml,
      signatureCutter: (html) => signatureCutter(app.loadConfig(), html),
      parseMessage: (raw) => _imapParseMessage(fromFile(raw)),
      shownHtml: (mail) => shownHtml(app, mail),
      _noteNotPersonSet: makeNotPersons(app),
    })),
    provide(messageFiles, () => ({
      read: readMessageFile,
      write: (message) => compose(message).build(),
      withPictureParts,
    })),
    provide(mailSync, makeMailSync),
    provide(recentWrites, makeRecentWrites),
    provide(googleCalendar, (app) => ({ freeBusy: freeBusy.bind(null, app), listEvents: listEvents.bind(null, app) })),
    provide(writeBack, makeWriteBack),
    provide(tokens, makeTokens),
    provide(crmSignIns, makeCrmSignIns),
    provide(sending, makeSending),
  ],
  routes: [
    answer(syncRoute, {}, (_, app) => app.use(mailSync)._inboxSyncAll(app.loadConfig())),
    ...gmailRoutes,
    ...signInRoutes,
    ...sendingRoutes,
    ...importRoutes,
    ...recordMailRoutes,
    ...diagnosisRoutes,
    ...outlookDraftRoutes,
    answerEmailDetail,
    answerMailHtml,
  ],
  aiTools: [draftTool],
  tables: {
    indexed: { email: marks, email_send: [...marks, 'eventId', 'recordId'], contact: ['partnerId'] },
    heavy: {
      email: ['body', 'html', 'plainAll', 'dsnText', 'attachments'],
      email_send: ['body', 'bodyText', 'text', 'html', 'bodyHtml', 'attachments'],
    },
  },
  config: {
    secrets: [
      'gmailAppPassword',
      'extraInboxes[].appPassword',
      'companyEmail.appPassword',
      'gmail.clientSecret',
      'gmail.refreshToken',
      'gmail.accessToken',
      'googleClientSecret',
      'outlookClientSecret',
    ],
    withheld: ['googleOAuth', 'outlookOAuth'],
    defaults: (config) => ({ emailDelivery: config.emailDelivery || 'file' }),
    forPage: (config) => ({ outlookAccount: config.outlookOAuth?.account ?? '', sendsFrom: sendersOf(config) }),
    // A window sends what was changed of the client; its sign-in stays.
    fromPage: ({ gmail, ...sent }, now) => (gmail ? { ...sent, gmail: { ...now.gmail, ...gmail } } : sent),
  },
  async afterErase({ use }, rows) {
    for (const { table, id, verdict } of rows)
      if (verdict === 'blank' && (table === 'email' || table === 'email_send')) use(mailFiles).forget(id);
    await use(indexKeeper)._mxTick();
    // The first may have been under way already, and have read them as they were.
    await use(indexKeeper)._mxTick();
  },
  wiping: {
    after({ store }, tables) {
      if (!tables.includes('email')) return;
      // Without their marks, the mailboxes are read anew.
      const own = store.rawAll<{ name: string }>(`SELECT name FROM sqlite_master WHERE name IN (SELECT value FROM json_each(?))`, [
        JSON.stringify(besideMail),
      ]);
      for (const { name } of own) store.rawRun(`DELETE FROM ${name}`);
    },
  },
  onWrite(write, app) {
    const { use } = app;
    const { action, table, record, reason, into } = write;
    use(mailFiling).noteWrite(write);
    use(indexKeeper).noteWrite(write);
    use(inboxLists).noteWrite(write);
    if (action === 'delete' && (table === 'email' || table === 'email_send')) use(mailFiles).forget(record.id);
    return action === 'delete' && table === 'contact' && !into && reason !== 'converted' ? leavePerson(app, record.id) : undefined;
  },
  start(app) {
    watchMailboxes(app);
    keepFormerAddresses(app);
    app.use(indexKeeper).start();
    app.config.whenOpen(() => app.use(writeBack).retry());
    app.every('the mail poll', pollEveryMs, () => app.use(mailSync)._inboxSyncAll(app.loadConfig()));
  },
};

import { provide, type ServerFeature } from '#core/server/feature.ts';
import { conversations, makeConversations } from './conversations.ts';
import { attachmentFiling, documentRoutes, makeAttachmentFiling } from './documents.ts';
import { mailSummaries } from './door.ts';
import { enrichmentRoutes } from './enrichment.ts';
import { filingRoutes } from './filing.ts';
import { folderRoutes } from './folders.ts';
import { followLabel } from './labels.ts';
import { lastSent, makeLastSent } from './last-sent.ts';
import { listRoutes, lists, makeLists } from './lists.ts';
import { messageRoutes } from './messages.ts';
import { makeNewMail, newMail } from './new-mail.ts';
import { peopleRoutes } from './people.ts';
import { forgetSender, senderRoutes } from './senders.ts';
import { followStar } from './stars.ts';
import { stateRoutes } from './states.ts';
import { accountBrands, makeAccountBrands, toFileRoutes } from './to-file.ts';
import { qaRoutes } from './qa-drafts.ts';
import { makeMailSummaries, summaryRoutes } from './summaries.ts';

export const inbox: ServerFeature = {
  services: [
    provide(lists, makeLists),
    provide(conversations, makeConversations),
    provide(lastSent, makeLastSent),
    provide(accountBrands, makeAccountBrands),
    provide(attachmentFiling, makeAttachmentFiling),
    provide(newMail, makeNewMail),
    provide(mailSummaries, makeMailSummaries),
  ],
  routes: [
    ...listRoutes,
    ...messageRoutes,
    ...stateRoutes,
    ...toFileRoutes,
    ...qaRoutes,
    ...senderRoutes,
    ...filingRoutes,
    ...folderRoutes,
    ...documentRoutes,
    ...peopleRoutes,
    ...summaryRoutes,
    ...enrichmentRoutes,
  ],
  afterErase: forgetSender,
  wiping: { along: { email: ['thread_summary', 'qa_draft'] } },
  mail: { onInbound: (mail, app) => app.use(newMail)(mail) },
  async onWrite(write, app) {
    app.use(conversations).noteWrite(write);
    app.use(lastSent).noteWrite(write);
    await followStar(app, write);
    await followLabel(app, write);
  },
  start(app) {
    // What was there before this moment is no news.
    app.use(newMail);
    app.every('the lists of the inbox', 10_000, () => app.use(lists).refresh());
  },
};

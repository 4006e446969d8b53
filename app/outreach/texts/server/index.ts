import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerTexts } from './answer-texts.ts';
import { answerAttachments } from './attachments.ts';
import { messages, textSteps } from './door.ts';
import { answerGroup } from './group.ts';
import { makeMessagesDb, messagesDb } from './messages-db.ts';
import { formatPhones, formatStoredPhones } from './phone-fields.ts';
import { deliver } from './send.ts';
import { onInboundText, readInbound, runTextStep } from './text-steps.ts';
import { _smsRecent, _smsThread, lastRecent } from './threads.ts';

export const texts: ServerFeature = {
  services: [
    provide(messagesDb, makeMessagesDb),
    provide(lastRecent, () => ({ at: 0, texts: [] })),
    provide(messages, (app) => ({
      _smsThread: (number, limit) => _smsThread(app, number, limit),
      _smsRecent: () => _smsRecent(app),
      _smsSql: (statement) => app.use(messagesDb).query(statement),
      _imsgSendText: async (number, text, service) => (await deliver(app, number, { text }, service)) === 'sent',
      _imsgSendFile: async (number, path, service) => (await deliver(app, number, { path }, service)) === 'sent',
    })),
    provide(textSteps, (app) => ({
      runTextStep: (step) => runTextStep(app, step),
      onInboundText: (from, text) => onInboundText(app, from, text),
    })),
  ],
  routes: [...answerTexts, ...answerAttachments, ...answerGroup],
  tables: { unaudited: ['text_cursor'], indexed: { scheduled_email: ['channel'] } },
  beforeWrite: formatPhones,
  start(app) {
    app.after('putting phone numbers in their form', 90_000, () => formatStoredPhones(app));
    // A STOP counts at once, and whoever waits for an answer sees it come.
    app.every('reading new texts', 15_000, () => readInbound(app));
  },
};

import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerAsk, answerStop, stops } from './ask.ts';
import { answerConversations, conversations, makeConversations } from './conversations.ts';
import { answerPeople, connectTeammates } from './people.ts';
import { remindAfterMs, remindOfUnread } from './reminders.ts';
import { writeDocument } from './write-document.ts';

export const chat: ServerFeature = {
  tables: { indexed: { room_chat: ['roomId'] } },
  services: [provide(conversations, makeConversations), provide(stops, () => new Map())],
  routes: [answerAsk, answerStop, ...answerConversations, ...answerPeople],
  aiTools: [writeDocument],
  onWrite: (write, app) => app.use(conversations).noteWrite(write),
  start(app) {
    app.every('chat reminders', remindAfterMs, () => remindOfUnread(app));
    app.every('connecting teammates', 10 * 60_000, () => connectTeammates(app));
  },
};

import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { askCase, askDocs, askGroup, askSet, askShelf, askStatus } from '../../shared/ask/routes.ts';
import { docsFor, set, setCase, setDocs, setGroup, status } from './ask.ts';

const id = z.string('which zone?').min(1, 'which zone?');
const on = z.boolean();

export const answerAsk: Answered[] = [
  answer(askStatus, { id }, (sent, app) => status(app, sent.id)),
  answer(askSet, { id, on }, (sent, app) => set(app, sent.id, sent.on)),
  answer(askCase, { id, on }, (sent, app) => setCase(app, sent.id, sent.on)),
  answer(askShelf, { id }, (sent, app) => docsFor(app, sent.id)),
  answer(askDocs, { id, docs: z.array(z.coerce.string()) }, (sent, app) => setDocs(app, sent.id, sent.docs)),
  answer(askGroup, { docId: z.string(), group: z.string() }, async ({ docId, group: given }, app) => {
    const group = await setGroup(app, docId, given);
    return group === undefined ? refuse(400, 'That is not an org resource.') : { ok: true, id: docId, group };
  }),
];

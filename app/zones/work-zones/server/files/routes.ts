import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { accountZones, saveAccountShare } from '../../shared/files/account-share.ts';
import { chatDocs, chatStatus, setChat, setChatDocs, type Which } from '../../shared/files/chat.ts';
import { save, stateOf } from './account-share.ts';
import { docsFor, set, setDocs, status } from './chat.ts';

const id = z.string('which Work Zone?').min(1, 'which Work Zone?');
const which = z.string().optional();
const whichOf = (given: string | undefined): Which => (given === 'show' ? 'show' : 'ask');
const ids = z.array(z.string());

export const answerFiles: Answered[] = [
  answer(chatStatus, { id }, (sent, app) => status(app, sent.id)),
  answer(setChat, { id, on: z.boolean() }, (sent, app) => set(app, sent.id, sent.on)),
  answer(chatDocs, { id, which }, (sent, app) => docsFor(app, sent.id, whichOf(sent.which))),
  answer(setChatDocs, { id, docs: ids, which }, (sent, app) => setDocs(app, sent.id, sent.docs, whichOf(sent.which))),
  answer(accountZones, { cid: z.string() }, (sent, app) => stateOf(app, sent.cid)),
  answer(saveAccountShare, { cid: z.string(), show: ids, ask: ids, partners: ids }, (sent, app) => save(app, sent)),
];

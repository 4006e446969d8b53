import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { _smsPhonesOf } from '../shared/phone.ts';
import { logTexts, recentTexts, sendText, sendTextedFile, textThread } from '../shared/routes.ts';
import { _smsLog } from './log.ts';
import { messagesDb } from './messages-db.ts';
import { deliver, onlyOnMac, unsure } from './send.ts';
import { _smsRecent, _smsThread, lastRecent } from './threads.ts';

const notOnFile = 'That contact is not on file.';

async function sendTo(
  app: App,
  { contactId, phone }: { contactId: string; phone?: string | undefined },
  what: Parameters<typeof deliver>[2],
): Promise<{ ok: true; at: string } | Reply> {
  if (app.use(systemPrograms).platform !== 'darwin') return refuse(400, onlyOnMac);
  const contact = app.store.get('contact', contactId);
  if (!contact) return refuse(404, notOnFile);
  const numbers = _smsPhonesOf(contact);
  const wanted = phone?.trim() ? _smsPhonesOf({ phone })[0]?.digits : numbers[0]?.digits;
  const number = numbers.find(({ digits }) => digits === wanted);
  if (!numbers.length) return refuse(400, 'There is no number to text for this contact.');
  // A window may still show the number that they had before.
  if (!number) return refuse(409, 'That is not their number any more. Look at their record, then send it again.');
  const delivery = await deliver(app, number.e164, what);
  if (delivery !== 'sent')
    return refuse(502, delivery === 'unsure' ? unsure : 'Messages would not send it. Open it once and check you are signed in.');
  app.use(lastRecent).at = 0;
  return { ok: true, at: new Date(app.now()).toISOString() };
}

const [id, text, flag] = [z.string(), z.string().optional(), z.boolean().optional()];
const line = z.object({ id: text, at: z.string(), fromMe: flag, text, attachment: flag });

export const answerTexts: Answered[] = [
  answer(textThread, { contact: id, which: text }, async ({ contact: contactId, which }, app) => {
    const contact = app.store.get('contact', contactId);
    if (!contact) return refuse(404, notOnFile);
    const phones = _smsPhonesOf(contact);
    const phone = phones.find(({ key }) => key === which) ?? phones[0] ?? null;
    const read = await _smsThread(app, phone?.digits ?? '');
    const [{ platform }, canRead] = [app.use(systemPrograms), await app.use(messagesDb)._smsDbProbe()];
    return {
      ok: true,
      platform,
      canRead,
      name: personName(contact),
      phones,
      phone,
      rows: read.ok ? read.rows : [],
      reason: read.ok ? '' : read.reason,
      ...(contact.textOptOut && { stopped: contact.textOptOutAt ?? '' }),
    };
  }),
  answer(sendText, { contactId: id, phone: text, text: z.string() }, ({ text, ...to }, app) =>
    text.trim() ? sendTo(app, to, { text }) : refuse(400, 'Write something first.'),
  ),
  answer(sendTextedFile, { contactId: id, phone: text, docId: id }, async ({ docId, ...to }, app) => {
    const path = await app.use(documentFiling).pathOf(docId);
    return path ? sendTo(app, to, { path }) : refuse(404, 'That file is not on this computer any more.');
  }),
  answer(recentTexts, {}, async (_, app) => ({ ok: true, texts: await _smsRecent(app) })),
  answer(logTexts, { contactId: id, rows: z.array(line), name: text }, async ({ contactId, rows, name }, app) => ({
    ok: true,
    ...(await _smsLog(app, contactId, rows, name)),
  })),
];

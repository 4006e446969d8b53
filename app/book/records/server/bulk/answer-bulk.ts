import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { bounces, type Retried } from '#outreach/sequences/server/door.ts';
import { bulkTags, bulkUpdate, type CloseReasons, retryBounced } from '../../shared/bulk-routes.ts';
import { fieldFormats } from '../door.ts';
import { recordType } from '../record-type.ts';
import { checkedValue, updateEach, whyNot } from './bulk-update.ts';
import { tagEach } from './tag-each.ts';

const texts = z.array(z.string());

const why = z.object({ wonReason: z.string(), lostReason: z.string(), closeReason: z.string() }).partial();
const update = {
  type: recordType,
  ids: texts,
  field: z.string().min(1),
  mode: z.enum(['set', 'clear']),
  value: z.string().default(''),
  why: (why as z.ZodType<CloseReasons>).optional(),
};

export const answerBulk: Answered[] = [
  answer(bulkUpdate, update, async (sent, app) => {
    const { type, ids, field } = sent;
    const refusal = whyNot(app, type, field);
    if (refusal) return refuse(400, refusal);
    const value = checkedValue(sent);
    if (value === undefined) return refuse(400, `A contact’s status can’t be “${sent.value}”.`);
    const read = app.use(fieldFormats).readTyped(type, { [field]: value });
    return typeof read === 'string' ? refuse(400, read) : updateEach(app, type, ids, field, read[field], sent.why);
  }),
  answer(
    bulkTags,
    { type: recordType, ids: texts, add: texts.default([]), remove: texts.default([]) },
    async ({ type, ids, add, remove }, app) => {
      const given = add.map((tag) => tag.trim()).filter(Boolean);
      return { ok: true, updated: await tagEach(app, type, ids, given, remove) };
    },
  ),
  answer(retryBounced, { contactIds: texts }, async ({ contactIds }, { use }) => {
    const results: Retried[] = [];
    for (const id of contactIds)
      results.push(
        await use(bounces)
          .retry(id)
          .catch((error: Error) => ({ ok: false, error: error.message })),
      );
    return { ok: true, results };
  }),
];

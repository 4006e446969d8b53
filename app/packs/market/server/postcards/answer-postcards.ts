import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal, refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { buildMailer, mailerOptions, previewMailer, revealMailer, type MailingRequest } from '../../shared/postcard.ts';
import { _mlrOptions, _mlrPreview, _mlrReveal, buildMailing } from './mailings.ts';

const typed = z.string().max(5000).optional();
const flag = z.boolean().optional();
const filters = { homesOnly: flag, who: typed, skipCompanies: flag };
/** What a window sends is brought to its normal form later; here only what is no text or number is refused. */
const request = z.object({
  kind: typed,
  listingId: typed,
  audience: z
    .object({
      mode: typed,
      key: typed,
      source: typed,
      zip: typed,
      listingId: typed,
      feet: z.number().max(26_400, 'Cards go five miles around a home at most.').optional(),
    })
    .optional(),
  filters: z.object(filters).optional(),
  ...filters,
  message: typed,
  headline: typed,
  license: typed,
  orResident: flag,
  addressed: flag,
}) as z.ZodType<MailingRequest>;

/** A county or a printer that fails is told in its own words. */
const outsideFailed = (error: unknown): Reply => {
  if (error instanceof Refusal) throw error;
  return refuse(502, reasonOf(error));
};

export const answerPostcards: Answered[] = [
  answer(mailerOptions, {}, async (_, app) => ({ ok: true, ...(await _mlrOptions(app)) })),
  answer(previewMailer, request, (sent, app) =>
    _mlrPreview(app, sent).then((preview) => ({ ok: true as const, ...preview }), outsideFailed),
  ),
  answer(buildMailer, request, (sent, app) => buildMailing(app, sent).then((mailer) => ({ ok: true as const, mailer }), outsideFailed)),
  answer(revealMailer, { id: z.string() }, async ({ id }, app) => ({ ok: true, pdf: await _mlrReveal(app, id) })),
];

import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { Reply } from '#core/server/reply.ts';
import { companyLogo } from '../shared/logo.ts';

/** An SVG drawing can hold scripts: opened by itself it must not run as a page of the app. */
const headers = {
  'x-content-type-options': 'nosniff',
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
  'cache-control': 'private, max-age=600',
};

export const answerCompanyLogo: Answered = answer(
  companyLogo,
  { id: z.string(), fetch: z.coerce.number().pipe(z.literal(1)).optional() },
  ({ id }, { store }) => {
    const [, type, body] = /^data:(image\/[\w.+-]+);base64,(.+)$/.exec(store.get('company', id)?.companyLogo ?? '') ?? [];
    return type && body ? new Reply(200, { ...headers, 'content-type': type }, Buffer.from(body, 'base64')) : new Reply(204, headers, '');
  },
);

import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { imageReply, noImage } from '#core/server/image-reply.ts';
import { companyLogo } from '../shared/logo.ts';

export const answerCompanyLogo: Answered = answer(
  companyLogo,
  { id: z.string(), fetch: z.coerce.number().pipe(z.literal(1)).optional() },
  ({ id }, { store }) => {
    const [, type, body] = /^data:(image\/[\w.+-]+);base64,(.+)$/.exec(store.get('company', id)?.companyLogo ?? '') ?? [];
    return type && body ? imageReply(type, Buffer.from(body, 'base64'), 600) : noImage;
  },
);

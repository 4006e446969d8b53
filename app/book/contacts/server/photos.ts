import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { contactPhotos, savePhoto } from '../shared/photo-routes.ts';

const isPicture = /^data:image\/(jpeg|png|webp);base64,[\w+/=]+$/;
/** Ten times what the page makes of any picture. */
const longest = 400_000;

export const answerPhotos: Answered[] = [
  answer(contactPhotos, {}, (_, { store }) => ({
    ok: true,
    photos: Object.fromEntries(store.getAll('contact_photo').map(({ id, photo }) => [id, photo])),
  })),
  answer(savePhoto, { id: z.string().min(1), photo: z.string().max(longest) }, async ({ id, photo }, { store }) => {
    if (!store.get('contact', id)) return { ok: false, error: 'This contact is not on file any more.' };
    if (photo && !isPicture.test(photo)) return { ok: false, error: 'That is no picture.' };
    if (photo) await store.put('contact_photo', { id, photo });
    else if (store.get('contact_photo', id)) await store.remove('contact_photo', id);
    return { ok: true, photo };
  }),
];

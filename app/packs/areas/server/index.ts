import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { areaOverview } from '#mail/composer/shared/inserts.ts';
import { turns } from '#zones/hub/server/door.ts';
import { areaSections, type Area } from '#packs/homes/shared/home-records.ts';
import { addAreaPhotos, areaPhotos, draftArea, findAreaPhotos, offeredThumb, previewArea } from '../shared/area-page.ts';
import { draft } from './draft.ts';
import { areaHtml } from './draw.ts';
import { _areaPhotoAdd, findPhotos, offered, thumbOf } from './photos.ts';

const id = z.string();
const fields = z.partialRecord(z.enum(areaSections.map(([key]) => key)), z.string().max(8000));

async function withArea<Answer>({ store }: App, areaId: string, work: (area: Area) => Answer | Promise<Answer>): Promise<Answer | Reply> {
  const area = store.get('area', areaId);
  return area ? work(area) : refuse(404, 'That area is not on file any more.');
}

/** The pages of the towns and neighbourhoods in which the user works. */
export const areas: ServerFeature = {
  routes: [
    answer(draftArea, { id, fields }, (sent, app) => withArea(app, sent.id, (area) => draft(app, area, sent.fields))),
    answer(areaPhotos, { id }, (sent, app) => withArea(app, sent.id, async (area) => ({ ok: true, photos: await offered(app, area) }))),
    answer(offeredThumb, { id, key: z.string() }, (sent, app) => thumbOf(app, app.store.get('area', sent.id), sent.key)),
    answer(findAreaPhotos, { id }, (sent, app) =>
      withArea(app, sent.id, async (area) => {
        const photos = await findPhotos(app, area).catch(reasonOf);
        if (typeof photos === 'string') return refuse(502, `The site of the free pictures ${photos}`);
        if (!photos.length) return refuse(404, 'No free picture of this place was found. Check its town, state and zips.');
        const areaPhotoPool = { at: new Date(app.now()).toISOString(), photos };
        await app.store.patch('area', area.id, { areaPhotoPool }, { actor: 'system' });
        return { ok: true, photos: await offered(app, { ...area, areaPhotoPool }) };
      }),
    ),
    answer(addAreaPhotos, { id, picks: z.array(z.string()).min(1).max(100) }, (sent, app) =>
      app.use(turns)(`photos of ${sent.id}`, () =>
        withArea(app, sent.id, async (area) => ({ ok: true, added: await _areaPhotoAdd(app, area, sent.picks) })),
      ),
    ),
    answer(previewArea, { id, theme: z.string().optional(), fields }, (sent, app) =>
      withArea(app, sent.id, async (area) => ({ ok: true, html: await areaHtml(app, area, sent.fields, sent.theme) })),
    ),
    answer(areaOverview, { id }, (sent, app) =>
      withArea(app, sent.id, async (area) => ({ ok: true, html: await areaHtml(app, area, area, undefined) })),
    ),
  ],
};

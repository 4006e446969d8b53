import { z } from 'zod';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { hubspotImport, hubspotTest } from '../../shared/hubspot.ts';
import { makeHubspot } from './client.ts';
import { importFromHubspot } from './import.ts';

/** Two at once would bring everything in twice. */
export const hubspotImporting: Service<{ isUnderWay: boolean }> = service('an import from HubSpot');

const flag = z.boolean().optional();

export const answerHubspot: Answered[] = [
  answer(hubspotTest, {}, (_, app) =>
    makeHubspot(app)
      .get('/crm/v3/objects/contacts?limit=1')
      .then(
        () => ({ ok: true }) as const,
        (error: unknown) => refuse(200, reasonOf(error)),
      ),
  ),
  answer(hubspotImport, { what: z.object({ companies: flag, contacts: flag, deals: flag }) }, async ({ what }, app) => {
    const importing = app.use(hubspotImporting);
    if (importing.isUnderWay) return refuse(409, 'An import from HubSpot is under way already.');
    importing.isUnderWay = true;
    try {
      return { ok: true, report: await importFromHubspot(app, what) };
    } catch (error) {
      return refuse(200, reasonOf(error));
    } finally {
      importing.isUnderWay = false;
    }
  }),
];

import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { hubspotImport, hubspotTest } from '../../shared/hubspot.ts';
import { makeHubspot } from './client.ts';
import { importFromHubspot } from './import.ts';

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
  answer(hubspotImport, { what: z.object({ companies: flag, contacts: flag, deals: flag }) }, ({ what }, app) =>
    importFromHubspot(app, what).then(
      (report) => ({ ok: true, report }) as const,
      (error: unknown) => refuse(200, reasonOf(error)),
    ),
  ),
];

import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import { rebuildSpotlight, type Stubs, writeToContacts } from '../../shared/mac.ts';
import { recordType } from '#core/server/record-type.ts';
import { writeCards } from './contacts-app.ts';
import { stubRoot, writeStubs } from './spotlight.ts';

export const answerMac: Answered[] = [
  answer(writeToContacts, { type: recordType, id: z.string(), people: z.boolean().optional() }, ({ type, id, people = false }, app) =>
    writeCards(app, type, id, people),
  ),
  answer(rebuildSpotlight, {}, async (_, app): Promise<Stubs | Refused> => {
    if (!app.loadConfig().spotlightStubs) return { ok: true, disabled: true };
    if (process.platform !== 'darwin') return { ok: false, error: 'Spotlight is only there on a Mac.' };
    const root = stubRoot(app);
    return { ok: true, root, ...(await writeStubs(app.store, root)) };
  }),
];

import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import { rebuildSpotlight, type Stubs, writeToContacts } from '../../shared/mac.ts';
import { recordType } from '#core/server/record-type.ts';
import { writeCards } from './contacts-app.ts';
import { removeStubs, stubRoot, writeStubs } from './spotlight.ts';

/** Brings the stubs in line with the records; none are left where they are not wanted. */
export async function rebuildStubs(app: App): Promise<Stubs | Refused> {
  const root = stubRoot(app);
  if (!app.loadConfig().spotlightStubs) {
    await removeStubs(root);
    return { ok: true, disabled: true };
  }
  if (process.platform !== 'darwin') return { ok: false, error: 'Spotlight is only there on a Mac.' };
  return { ok: true, root, ...(await writeStubs(app.store, root)) };
}

export const answerMac: Answered[] = [
  answer(writeToContacts, { type: recordType, id: z.string(), people: z.boolean().optional() }, ({ type, id, people = false }, app) =>
    writeCards(app, type, id, people),
  ),
  answer(rebuildSpotlight, {}, (_, app) => rebuildStubs(app)),
];

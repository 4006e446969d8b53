import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { recordType } from '#core/server/record-type.ts';
import { newId, type AnyRecord, type Table } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { recordClips, type Clip } from '../shared/clip.ts';
import { _clipsForEntity } from '../shared/clips-for.ts';
import { _clipMatchCompany } from './clip-company.ts';

/**
 * Keeps the page that something was captured from, under the account whose site it is, else under `companyId`. One that
 * was kept before stays filed where it is, and knows whom it named then.
 */
export async function keepClip(
  app: App,
  { people = [], ...page }: Pick<Clip, 'url' | 'title' | 'people'>,
  companyId?: string,
): Promise<void> {
  const { store, now } = app;
  const match = await _clipMatchCompany(app, page.url);
  const [earlier] = await store.find('clip', { url: page.url });
  const owner = accountWith(store, earlier?.companyId)?.id ?? match ?? companyId;
  const found = new Map(people.map((person) => [comparable(person.name), person]));
  const known = (earlier?.people ?? []).map((person) => {
    const again = found.get(comparable(person.name));
    found.delete(comparable(person.name));
    const email = person.email || again?.email;
    return { ...again, ...person, ...(email && { email }), ...(again?.contactId && { contactId: again.contactId }) };
  });
  await store.put('clip', {
    ...earlier,
    ...page,
    people: [...known, ...found.values()],
    id: earlier?.id ?? newId('clip-'),
    capturedAt: new Date(now()).toISOString(),
    ...(owner && { companyId: owner }),
  });
}

export const answerClips: Answered = answer(recordClips, { type: recordType, id: z.string() }, ({ type, id }, { store }) => {
  const record = store.get(type as Table, id) as AnyRecord | null;
  const clips = record ? _clipsForEntity(store.getAll('clip'), type, id, record) : [];
  return { ok: true, clips: clips.toSorted((a, b) => (b.capturedAt ?? '').localeCompare(a.capturedAt ?? '')) };
});

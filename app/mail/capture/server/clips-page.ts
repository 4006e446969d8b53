import { z } from 'zod';
import { ai } from '#ai/models/server/door.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { sameSecret } from '#core/server/http/secret.ts';
import { mapInSteps } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { accountWith, worksAt } from '#book/companies/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _clipFieldSuggestions } from '../shared/clip-fields.ts';
import { addClipPeople, applyClipFact, assignClipPerson, clipList, clipPage, deleteClip, fileClip } from '../shared/clip-routes.ts';
import { gistOf, type Clip, type ClippedName } from '../shared/clip.ts';
import { isNamed } from '../shared/clips-for.ts';
import { _liClipIdentity } from '../shared/linkedin.ts';
import { _clipPersonIntel } from './clip-intel.ts';
import { factsOf, markKnown, newTo, onFile } from './clip-people.ts';
import { landClip } from './clip-reading.ts';

const mostListed = 200;
const gone = (): Reply => refuse(404, 'That clip is not there any more.');

const labels: { readonly [field: string]: string } = { email: 'address', jobTitle: 'title', phone: 'phone', linkedIn: 'LinkedIn' };

/** Notes who a found person is. What a clipped profile tells stands with whom it is of, and not with others whom it names. */
async function mark(app: App, clip: Clip, index: number, contactId: string): Promise<void> {
  const people = (app.store.get('clip', clip.id)?.people ?? []).map((person, at) => (at === index ? { ...person, contactId } : person));
  const owner = _liClipIdentity(clip.url, clip.title ?? '', clip.description)?.name;
  const isOwner = owner !== undefined && isNamed(people[index] ?? {}, owner);
  const marked = await app.store.patch('clip', clip.id, { people, ...(isOwner && { personEnrich: { contactId } }) });
  if (!owner || isOwner) await _clipPersonIntel(app, marked, contactId);
}

async function assign(app: App, clip: Clip, index: number, contact: Contact): Promise<string[]> {
  const missing = newTo(contact, clip.people?.[index] ?? {});
  if (missing.length) await app.store.patch('contact', contact.id, Object.fromEntries(missing));
  await mark(app, clip, index, contact.id);
  return missing.flatMap(([field]) => labels[field] ?? []);
}

/** A contact that was deleted since leaves the found person free to be added again. */
function isInContacts({ store }: App, { contactId = '' }: ClippedName): boolean {
  return contactId !== '' && store.get('contact', contactId) !== null;
}

/** Makes a contact of a found person, and gives their name; whoever is on file gets what their card lacks. */
async function addPerson(app: App, clip: Clip, index: number): Promise<string> {
  const person = clip.people?.[index];
  if (!person?.name || isInContacts(app, person)) return '';
  const known = await onFile(app, clip.companyId, person);
  if (known) {
    await assign(app, clip, index, known);
    return '';
  }
  const id = newId('Cont-', 8);
  const { first: firstName, last: lastName } = splitName(person.name);
  const account = accountWith(app.store, clip.companyId);
  const found = onlyFilled(factsOf(person));
  await app.store.put('contact', { id, firstName, lastName, ...found, ...(account && worksAt(account)), source: 'Clip' });
  await mark(app, clip, index, id);
  return person.name;
}

const clipId = { id: z.string() };

export const answerClipsPage: Answered[] = [
  answer(clipList, {}, async (_, app) => {
    const { store } = app;
    const newest = store
      .findLite('clip', ['capturedAt'])
      .toSorted((a, b) => String(b.capturedAt).localeCompare(String(a.capturedAt)))
      .slice(0, mostListed);
    const clips = newest.flatMap(({ id }) => store.get('clip', id) ?? []);
    return {
      ok: true,
      clips: await mapInSteps(clips, (clip) => {
        const { text: _text, ...listed } = clip;
        const account = accountWith(store, clip.companyId);
        // The facts of a page go by the names of a company's fields.
        const offers = account?.type === 'company' ? _clipFieldSuggestions(clip, account.record) : [];
        const people = clip.people?.map(({ contactId, ...person }) => {
          return isInContacts(app, { ...person, contactId }) ? { ...person, contactId } : person;
        });
        return { ...listed, gist: gistOf(clip), ...(people && { people }), company: account?.name ?? '', offers };
      }),
    };
  }),
  answer(
    clipPage,
    {
      url: z.url({ protocol: /^https?$/ }),
      title: z.string(),
      description: z.string().optional(),
      text: z.string().max(1_000_000),
    },
    async (page, app) => ({ ok: true, ...(await landClip(app, page)) }),
    {
      anyOrigin: true,
      admits: ({ url }, app) => sameSecret(url.searchParams.get('key') ?? '', app.loadConfig().clipToken ?? ''),
    },
  ),
  answer(applyClipFact, { clipId: z.string(), field: z.string() }, async ({ clipId: id, field }, { store }) => {
    const clip = store.get('clip', id);
    if (!clip) return gone();
    const account = clip.companyId ? store.get('company', clip.companyId) : null;
    if (!account) return refuse(400, 'File this clip under an account first.');
    // Worked out anew: what somebody filled since the list was drawn is not offered any more.
    const offers = _clipFieldSuggestions(clip, account).filter((offer) => field === '__all' || offer.field === field);
    if (!offers.length) return refuse(409, 'The account has a value there by now.');
    await store.patch('company', account.id, Object.fromEntries(offers.map((offer) => [offer.field, offer.value])));
    return { ok: true, applied: offers.map(({ label }) => label) };
  }),
  answer(deleteClip, clipId, async ({ id }, { store }) => {
    if (!store.get('clip', id)) return gone();
    await store.remove('clip', id);
    return { ok: true };
  }),
  answer(assignClipPerson, { ...clipId, index: z.number().int(), contactId: z.string() }, async ({ id, index, contactId }, app) => {
    const [clip, contact] = [app.store.get('clip', id), app.store.get('contact', contactId)];
    if (!clip?.people?.[index]) return gone();
    if (!contact) return refuse(404, 'That contact is not on file any more.');
    return { ok: true, name: displayName('contact', contact), contactId, applied: await assign(app, clip, index, contact) };
  }),
  answer(addClipPeople, { ...clipId, index: z.number().int().optional() }, async ({ id, index }, app) => {
    const clip = app.store.get('clip', id);
    if (!clip) return gone();
    const wanted = index === undefined ? [...(clip.people ?? []).keys()] : [index];
    const added: string[] = [];
    for (const at of wanted) added.push(await addPerson(app, clip, at));
    return { ok: true, added: added.filter(Boolean) };
  }),
  answer(fileClip, { ...clipId, companyId: z.string() }, async ({ id, companyId }, app) => {
    const account = accountWith(app.store, companyId);
    if (!account) return refuse(404, 'That account is not on file any more.');
    if (!(await app.store.patch('clip', id, { companyId }))) return gone();
    await markKnown(app, id);
    return { ok: true, company: account.name, isReadable: app.use(ai)._aiReady() };
  }),
];

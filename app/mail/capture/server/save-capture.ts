import type { App } from '#core/server/app.ts';
import { capital } from '#core/shared/capital.ts';
import { newId } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { listAccounts, recordImports } from '#book/imports/server/door.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { fromCapture, type Captured, type CapturedCompany, type Chosen, type Kept } from '../shared/capture.ts';
import { keepClip } from './clips.ts';
import { candidatesFor } from './candidates.ts';
import { makeResolveCo, type Candidate } from './resolve-company.ts';

type Home = NonNullable<Kept['first']>;

export async function saveCapture(app: App, chosen: Chosen): Promise<Kept> {
  const companies = await saveCompanies(app, chosen.companies);
  const people = await savePeople(app, chosen, companies.found);
  const first: Home | null = companies.found[0]
    ? { type: accountWith(app.store, companies.found[0].id)?.type ?? 'company', id: companies.found[0].id }
    : people.ids[0]
      ? { type: 'contact', id: people.ids[0] }
      : null;
  const filed = await Promise.all([
    ...chosen.notes.map(({ text }) => fileNote(app, first, text, chosen)),
    ...chosen.events.map((event) => fileEvent(app, first, event)),
  ]);
  const { sourceUrl: url, sourceTitle: title = '', contacts } = chosen;
  const named = contacts.map(({ name, email = '' }, at) => ({ name, email, ...(people.ids[at] && { contactId: people.ids[at] }) }));
  if (url) await keepClip(app, { url, title, people: named }, companies.found[0]?.id);
  const saved = { companies: companies.made, contacts: people.made, notes: chosen.notes.length, events: chosen.events.length };
  if (filed.includes(null)) throw new Error('A note or a date could not be filed.');
  const known = companies.found.length - companies.made + people.ids.length - people.made;
  return { ok: true, saved, known, first: first ?? looseOne(chosen, filed) };
}

/** The first note or date that hangs on no record: only the "Open" that follows leads to it. */
function looseOne({ notes }: Chosen, [one]: readonly ({ id: string } | null)[]): Home | null {
  return one ? { type: notes.length ? 'note' : 'activity', id: one.id } : null;
}

/** Finds or makes each company, and fills what its record lacks. */
async function saveCompanies(app: App, captured: readonly CapturedCompany[]): Promise<{ found: Candidate[]; made: number }> {
  const { coFor, counts } = await app.use(listAccounts).forRows({ source: '', mayCreate: true, takesPartners: true, oneByOne: true });
  const found: Candidate[] = [];
  for (const { name, domain = '', phone, address, city, state, zip } of captured) {
    const company = await coFor({ company: name, companyUrl: domain });
    if (!company) continue;
    const type = accountWith(app.store, company.id)?.type ?? 'company';
    // What a partner's record says of itself has shorter names.
    const missing = Object.entries({ phone, address, city, state, zip }).flatMap(([field, value]) => {
      const own = `company${capital(field)}`;
      return value && !firstText(company, own, field) ? [[type === 'company' ? own : field, value]] : [];
    });
    if (counts.companyIds.has(company.id)) missing.push(['source', fromCapture]);
    if (missing.length) await app.store.patch(type, company.id, Object.fromEntries(missing));
    found.push({ id: company.id, name: company.companyName ?? name, domain });
  }
  return { found, made: counts.companiesCreated };
}

async function savePeople(
  app: App,
  { contacts: captured, namesOthers }: Chosen,
  companies: readonly Candidate[],
): Promise<{ ids: string[]; made: number }> {
  if (!captured.length) return { ids: [], made: 0 };
  const resolveCo = makeResolveCo(companies, await candidatesFor(app, captured), namesOthers);
  const rows = captured.map((contact) => {
    const company = resolveCo(contact);
    const { name, ...fields } = contact;
    const { first, last } = splitName(name.includes('@') ? '' : name);
    return {
      ...fields,
      firstName: first,
      lastName: last,
      ...(company && { company: company.name, companyId: company.id }),
    };
  });
  const filled = rows.map((row) => onlyFilled(row));
  const given = { type: 'contact', matchKey: 'email', rows: filled, onFile: 'fill', source: fromCapture } as const;
  const { ids, summary } = await app.use(recordImports).take(given);
  return { ids, made: summary.created };
}

const longestTitle = 80;

async function fileNote(
  { store, use, now }: App,
  home: Home | null,
  text: string,
  { sourceUrl = '', sourceTitle = '' }: Chosen,
): Promise<{ id: string } | null> {
  const note = { title: sourceTitle, text, source: sourceUrl || 'capture' };
  if (home) return use(notes).addNoteToEntity(home.type, home.id, note);
  const title = sourceTitle || text.split('\n', 1)[0]!.slice(0, longestTitle);
  return store.put('note', { ...note, title, id: newId('Note-'), date: new Date(now()).toISOString() });
}

async function fileEvent(
  { store, use }: App,
  home: Home | null,
  { title, date, time }: Captured['events'][number],
): Promise<{ id: string } | null> {
  const day = time ? `${date}T${time}` : date;
  const activity = {
    activityType: 'meeting',
    subject: title,
    dueDate: day,
    ...(time && { meetingStart: day }),
    status: 'open',
    source: 'capture',
  };
  if (home) return use(notes).addActivityToEntity(home.type, home.id, activity);
  return store.put('activity', { ...activity, id: newId('Act-'), date });
}

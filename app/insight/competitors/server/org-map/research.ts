import { assistant } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import type { App } from '#core/server/app.ts';
import type { Refused } from '#core/shared/route.ts';
import { apolloName, apolloPeople } from '#book/contacts/shared/apollo-people.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { type Fields, firstText } from '#book/records/shared/first-text.ts';
import { type FoundPerson, type Mapped, type OrgMap, seats } from '../../shared/org-map.ts';
import { findingKey, findingsOf, mapOf, type Subject } from './subject.ts';

const mostContacts = 150;
const mostPeople = 40;

type Search = Pick<Mapped, 'enrichStatus' | 'enrichNote'> & { people: FoundPerson[] };

async function searchPeople({ api }: App, { company }: Subject): Promise<Search> {
  if (!company) return { enrichStatus: 'off', people: [] };
  const answer = await api(apolloPeople, { companyId: company.id });
  if (!answer.ok) return { enrichStatus: 'missing', people: [], ...(/Apollo/.test(answer.error) && { enrichNote: answer.error }) };
  const people = answer.people.map((person) => ({ name: apolloName(person), title: person.title ?? '', role: '', apolloId: person.id }));
  return { enrichStatus: 'ran', people };
}

function request({ companyName, contacts }: OrgMap, found: readonly FoundPerson[], product: string, web: boolean): string {
  const list = (rows: string[]): string => rows.join('\n') || '(nobody)';
  return `Map who takes part when ${companyName || 'this company'} buys ${product || 'from a supplier'}. The seats are: ${seats.join(', ')}.
Our contacts there:
${list(contacts.slice(0, mostContacts).map(({ id, name, title }) => `${id} | ${name} | ${title}`))}
People whom a directory lists there:
${list(found.map(({ name, title }) => `${name} | ${title}`))}
Give a seat to those whose title suggests one. ${web ? 'Search the web for who holds the other seats today, and name only people whom a source names.' : 'Name nobody who is not listed above.'}
Answer with one JSON object and nothing else:
{"contacts": [{"id": "", "role": ""}], "people": [{"name": "", "title": "", "role": ""}], "needed": ["the seats that this purchase needs"]}`;
}

const seatNamed = (name: unknown): string => seats.find((seat) => comparable(seat) === comparable(name)) ?? '';
const rowsIn = (list: unknown): Fields[] => (Array.isArray(list) ? list.filter((row) => row && typeof row === 'object') : []);

/** Whether others have somebody's name, and where several do, the title too. */
function sameAs({ name, title }: FoundPerson, byTitle = false): (one: FoundPerson) => boolean {
  return (one) => comparable(one.name) === comparable(name) && (!byTitle || comparable(one.title) === comparable(title));
}

/** Works out which seats a purchase needs and who holds them. Nobody becomes a contact by it. */
export async function researchMap(app: App, subject: Subject, web: boolean): Promise<Mapped | Refused> {
  const [before, { people: listed, ...search }] = await Promise.all([mapOf(app, subject), searchPeople(app, subject)]);
  const askAi = async (webSearch: boolean) =>
    app.use(assistant).answer({
      text: request(before, listed, subject.opp?.product ?? '', webSearch),
      history: [],
      context: '',
      webSearch,
      maxTokens: 2000,
    });
  const first = await askAi(web);
  const said = !first.ok && web ? await askAi(false) : first;
  if (!said.ok) return { ok: false, error: said.error };
  const read = answerObject(said.text);
  if (!read) return { ok: false, error: 'The AI’s answer could not be read. Try again.' };

  const seated = rowsIn(read['contacts']).map((row) => [firstText(row, 'id'), seatNamed(row['role'])] as const);
  const roles = Object.fromEntries(seated.filter(([id, role]) => role && before.contacts.some((contact) => contact.id === id)));
  const named = rowsIn(read['people']).map((row) => ({
    name: firstText(row, 'name'),
    title: firstText(row, 'title'),
    role: seatNamed(row['role']),
  }));
  const fromList = listed.map((person) => ({
    ...person,
    role: named.find(sameAs(person, listed.filter(sameAs(person)).length > 1))?.role ?? '',
  }));
  const needed = [...new Set((Array.isArray(read['needed']) ? read['needed'] : []).map(seatNamed))].filter(Boolean);
  const kept = findingsOf(app, subject);
  // Without a search behind it, a name that the model brings is a guess.
  const fromWeb = said.searched ? named.filter((person) => !listed.some(sameAs(person))) : [];
  const everybody = [...fromList, ...fromWeb, ...kept.people].filter(({ name }) => name);
  const people = [...Map.groupBy(everybody, findingKey).values()].map(([newest]) => newest!).slice(0, mostPeople);
  const orgMap = { ...kept, at: new Date(app.now()).toISOString(), roles: { ...kept.roles, ...roles }, people, needed };
  await app.store.patch(subject.storeType, subject.storeId, { orgMap });

  const after = await mapOf(app, subject);
  const held = new Set([...after.contacts, ...after.found].map(({ role }) => role));
  return {
    ok: true,
    webStatus: !web ? 'off' : !first.ok ? 'failed' : first.searched ? 'used' : 'unavailable',
    ...search,
    enrichFound: listed.length,
    enrichLabel: 'Apollo',
    filled: Object.keys(roles).length,
    named: after.found.length,
    seats: needed.filter((seat) => !held.has(seat)).length,
  };
}

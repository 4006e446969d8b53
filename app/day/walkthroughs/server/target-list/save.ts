/** Puts what was picked on file: new companies, their people, one list of both, and a sequence where that was asked for. */
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { newId } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { importApolloPeople } from '#book/contacts/shared/apollo-people.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import type { PickedPerson, TargetCompany, TargetPart, TargetRun, TargetsSaved } from '../../shared/target-list.ts';
import { linkTo, newList } from '../make-list.ts';
import { enrolMany } from '../offered-sequences.ts';
import { accountsOnFile, type OnFile } from './on-file.ts';

type Picked = Partial<TargetCompany> & { name: string };

/** Gives its id, and whether it was made; a second run finds what the first one made. */
async function companyFor(app: App, onFile: OnFile, company: Picked): Promise<{ id: string; isNew: boolean } | { error: string }> {
  const { name, domain = '', existingId, industry, employees, revenue, city, state, country, linkedin, from } = company;
  const known = [existingId, onFile.idOf(company)].find((id) => accountWith(app.store, id));
  if (known) return { id: known, isNew: false };
  const record = onlyFilled({
    id: newId('Comp-'),
    companyName: name || domain,
    companyUrl: domain && `https://${domain}`,
    companyIndustry: industry,
    companyEmployees: employees,
    companyRevenue: revenue,
    companyCity: city,
    companyState: state,
    companyCountry: country,
    companyLinkedinUrl: linkedin,
    source: from || 'Target list',
  });
  const saved = await app.api(saveRecord, { type: 'company', record });
  if (!saved.ok) return 'dupe' in saved ? { id: saved.dupe.id, isNew: false } : { error: saved.error };
  onFile.add(saved.record);
  return { id: saved.record.id, isNew: true };
}

interface People {
  added: string[];
  known: string[];
  /** Their surname stayed hidden. */
  hidden: number;
  failed: number;
  error: string;
}

/** Without a reveal only those come whose full name the search gave; nothing is spent. */
async function addAsFound(app: App, companyId: string, person: PickedPerson, to: People): Promise<void> {
  if (!person.last_name) return void (to.hidden += 1);
  const account = accountWith(app.store, companyId);
  const record = onlyFilled({
    firstName: person.first_name,
    lastName: person.last_name,
    jobTitle: person.title,
    linkedIn: person.linkedin_url,
    personCity: person.city,
    personState: person.state,
    company: account?.name ?? person.company,
    companyId,
    source: 'Target list',
  });
  const saved = await app.api(saveRecord, { type: 'contact', record });
  if (saved.ok) to.added.push(saved.record.id);
  else if ('dupe' in saved) to.known.push(saved.dupe.id);
  else Object.assign(to, { failed: to.failed + 1, error: saved.error });
}

async function reveal(app: App, companyId: string, people: readonly PickedPerson[], to: People): Promise<void> {
  const asked = people.map(({ apolloId: id, first_name: firstName, last_name: lastName, title }) => ({ id, firstName, lastName, title }));
  const answer = await app.api(importApolloPeople, { companyId, people: asked });
  if (!answer.ok) return void Object.assign(to, { failed: to.failed + people.length, error: answer.error });
  const ids = (some: readonly { id?: string }[]): string[] => some.flatMap(({ id }) => id ?? []);
  to.added.push(...ids(answer.created));
  to.known.push(...ids(answer.skipped));
  to.failed += answer.notRevealed?.length ?? 0;
  to.error = answer.revealError || to.error;
}

function peopleParts({ added, known, hidden, failed, error }: People): TargetPart[] {
  const person = (count: number): string => counted(count, 'person', 'people');
  const parts: (TargetPart | false)[] = [
    added.length > 0 && { key: 'people', ok: true, text: `${person(added.length)} added, each on their account.` },
    known.length > 0 && { key: 'people', ok: null, text: `${person(known.length)} on file already.` },
    hidden > 0 && { key: 'people', ok: null, text: `${person(hidden)} left out: their surname is hidden until they are revealed.` },
    failed > 0 && { key: 'people', ok: false, text: `${person(failed)} could not be added${error ? `: ${error}` : '.'}` },
  ];
  return parts.filter((part) => part !== false);
}

interface Companies {
  ids: Set<string>;
  newIds: string[];
  /** By the domain and the name under which each was picked. */
  idOf: Map<string, string>;
  errors: string[];
}
async function addCompanies(app: App, picked: readonly Picked[]): Promise<Companies> {
  const onFile = await accountsOnFile(app);
  const found: Companies = { ids: new Set(), newIds: [], idOf: new Map(), errors: [] };
  for (const company of picked) {
    await pause();
    const placed = await companyFor(app, onFile, company);
    if ('error' in placed) {
      found.errors.push(`${company.name}: ${placed.error}`);
      continue;
    }
    found.ids.add(placed.id);
    if (placed.isNew) found.newIds.push(placed.id);
    for (const key of [company.domain, company.name]) if (key) found.idOf.set(key, placed.id);
  }
  return found;
}

function companyParts({ ids, newIds, errors }: Companies): TargetPart[] {
  const [made, before] = [newIds.length, ids.size - newIds.length];
  const added = `${counted(made, 'new company', 'new companies')} added${before ? `, ${before} on file already` : ''}.`;
  const failed = `${counted(errors.length, 'company', 'companies')} could not be added: ${errors[0]}`;
  return [
    ...(ids.size ? [{ key: 'companies', ok: true, text: added } as const] : []),
    ...(errors.length ? [{ key: 'companies', ok: false, text: failed } as const] : []),
  ];
}

async function addPeople(app: App, { people = [], reveal: isRevealed }: TargetRun, { idOf }: Companies): Promise<People> {
  const found: People = { added: [], known: [], hidden: 0, failed: 0, error: '' };
  const byCompany = Map.groupBy(people, ({ domain, company }) => idOf.get(domain) ?? idOf.get(company) ?? '');
  for (const [companyId, theirs] of byCompany) {
    if (!companyId) found.failed += theirs.length;
    else if (isRevealed) await reveal(app, companyId, theirs, found);
    else for (const person of theirs) await addAsFound(app, companyId, person, found);
  }
  return found;
}

async function addList(app: App, run: TargetRun, members: readonly string[]): Promise<{ listId: string; part: TargetPart }> {
  const name = run.listName?.trim() || 'Target list';
  const description = run.description?.trim() || 'Found for a target list';
  const list = await newList(app, { name, description, source: 'target-list', listKind: 'company' });
  const part = (ok: boolean, text: string): TargetPart => ({ key: 'list', ok, text });
  if ('error' in list) return { listId: '', part: part(false, `The list was not saved: ${list.error}`) };
  const linked = await linkTo(app, list.id, members);
  const isWhole = linked >= members.length;
  const outcome = isWhole ? 'saved with all of them.' : `saved, but only ${linked} of ${members.length} came on it.`;
  return { listId: list.id, part: part(isWhole, `List "${name}" ${outcome}`) };
}

async function enrol(app: App, people: readonly string[], sequenceId: string): Promise<TargetPart> {
  const { enrolled, held, error } = await enrolMany(app, people, sequenceId);
  return {
    key: 'sequence',
    ok: !error && enrolled > 0,
    text: `${enrolled} enrolled in the sequence${phrase(', ', held)}${error ? `: ${error}` : '.'}`,
  };
}

export async function save(app: App, run: TargetRun): Promise<TargetsSaved | Reply> {
  const companies = await addCompanies(app, run.companies ?? []);
  const people = await addPeople(app, run, companies);
  const parts = [...companyParts(companies), ...peopleParts(people)];
  const members = [...companies.ids, ...people.added, ...people.known];
  if (!members.length) return refuse(400, companies.errors[0] ?? 'Nothing was picked.', { parts });
  const { listId, part } = await addList(app, run, members);
  parts.push(part);
  if (run.sequenceId && people.added.length) parts.push(await enrol(app, people.added, run.sequenceId));
  else if (run.sequenceId && run.people?.length) parts.push({ key: 'sequence', ok: null, text: 'Nobody new was put into the sequence.' });
  if (run.remember) await app.saveConfig({ targetListIcp: run.remember });
  return { ok: true, parts, listId, companyIds: [...companies.ids], contactIds: people.added, newCompanyIds: companies.newIds };
}

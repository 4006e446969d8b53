/** Puts what was picked on file: new companies, their people, one list of both, and a sequence where that was asked for. */
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import { companies as companyBook, type CompanyIndex } from '#book/companies/server/door.ts';
import { importApolloPeople } from '#book/contacts/shared/apollo-people.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import type { PickedPerson, TargetCompany, TargetPart, TargetRun, TargetsSaved } from '../../shared/target-list.ts';
import { linkTo, newList } from '../make-list.ts';
import { enrolMany } from '../offered-sequences.ts';

const filled = (fields: object): object => Object.fromEntries(Object.entries(fields).filter(([, value]) => value));
type Picked = Partial<TargetCompany> & { name: string };

/** Gives its id, and whether it was made; a second run finds what the first one made. */
async function companyFor(app: App, index: CompanyIndex, company: Picked): Promise<{ id: string; isNew: boolean } | { error: string }> {
  const { name, domain = '', existingId, industry, employees, revenue, city, state, country, linkedin } = company;
  const known = [existingId, domain && index.at(domain), index.named(name)].find((id) => id && app.store.get('company', id));
  if (known) return { id: known, isNew: false };
  const record = filled({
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
    source: 'Target list',
  });
  const saved = await app.api(saveRecord, { type: 'company', record });
  if (!saved.ok) return 'dupe' in saved ? { id: saved.dupe.id, isNew: false } : { error: saved.error };
  index.add(saved.record);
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
  const account = app.store.get('company', companyId);
  const record = filled({
    id: newId('Cont-', 8),
    firstName: person.first_name,
    lastName: person.last_name,
    jobTitle: person.title,
    linkedIn: person.linkedin_url,
    personCity: person.city,
    personState: person.state,
    company: account ? displayName('company', account) : person.company,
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

export async function save(app: App, run: TargetRun): Promise<TargetsSaved | Reply> {
  const { companies = [], people = [], sequenceId, remember } = run;
  const parts: TargetPart[] = [];
  const index = await app.use(companyBook).index();
  const [companyIds, newCompanyIds, idOf] = [new Set<string>(), [] as string[], new Map<string, string>()];
  const errors: string[] = [];
  for (const company of companies) {
    await pause();
    const placed = await companyFor(app, index, company);
    if ('error' in placed) {
      errors.push(`${company.name}: ${placed.error}`);
      continue;
    }
    companyIds.add(placed.id);
    if (placed.isNew) newCompanyIds.push(placed.id);
    for (const key of [company.domain, company.name]) if (key) idOf.set(key, placed.id);
  }
  const made = newCompanyIds.length;
  const before = companyIds.size - made;
  if (companyIds.size)
    parts.push({
      key: 'companies',
      ok: true,
      text: `${counted(made, 'new company', 'new companies')} added${before ? `, ${before} on file already` : ''}.`,
    });
  if (errors.length)
    parts.push({ key: 'companies', ok: false, text: `${counted(errors.length, 'company', 'companies')} could not be added: ${errors[0]}` });

  const found: People = { added: [], known: [], hidden: 0, failed: 0, error: '' };
  const byCompany = Map.groupBy(people, ({ domain, company }) => idOf.get(domain) ?? idOf.get(company) ?? '');
  for (const [companyId, theirs] of byCompany) {
    if (!companyId) found.failed += theirs.length;
    else if (run.reveal) await reveal(app, companyId, theirs, found);
    else for (const person of theirs) await addAsFound(app, companyId, person, found);
  }
  parts.push(...peopleParts(found));

  const members = [...companyIds, ...found.added, ...found.known];
  if (!members.length) return refuse(400, errors[0] ?? 'Nothing was picked.', { parts });
  const name = run.listName?.trim() || 'Target list';
  const description = run.description?.trim() || 'Found for a target list';
  const list = await newList(app, { name, description, source: 'target-list', listKind: 'company' });
  const linked = 'id' in list ? await linkTo(app, list.id, members) : 0;
  if ('error' in list) parts.push({ key: 'list', ok: false, text: `The list was not saved: ${list.error}` });
  else if (linked < members.length)
    parts.push({ key: 'list', ok: false, text: `List "${name}" saved, but only ${linked} of ${members.length} came on it.` });
  else parts.push({ key: 'list', ok: true, text: `List "${name}" saved with all of them.` });

  if (sequenceId && found.added.length) {
    const { enrolled, blocked, error } = await enrolMany(app, found.added, sequenceId);
    const held = blocked ? `, ${blocked} held back: no address, or do-not-contact` : '';
    parts.push({
      key: 'sequence',
      ok: !error && enrolled > 0,
      text: `${enrolled} enrolled in the sequence${held}${error ? `: ${error}` : '.'}`,
    });
  }
  if (remember) await app.saveConfig({ targetListIcp: remember });
  const listId = 'id' in list ? list.id : '';
  return { ok: true, parts, listId, companyIds: [...companyIds], contactIds: found.added, newCompanyIds };
}

import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { isNamedBySite } from '#book/companies/shared/named-by-site.ts';
import { isSet } from '#book/contacts/shared/contact-status.ts';
import { mayBeSameFirstName } from '#book/contacts/shared/same-person.ts';
import { stageOf } from '#book/crm-sync/shared/plan.ts';
import { isClosing } from '#book/deals/shared/stages.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { companyKey, dealKey, mailKey, personKey, pidKey, siteKey, wordKey } from './book.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Entry } from './client.ts';
import { mapCompany, mapDeal, mapNote, mapPerson, type MappedDeal } from './mapping.ts';
import type { RecordKind } from './report.ts';
import type { Run } from './run-import.ts';

function filled(fields: Fields): { [field: string]: unknown } {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== '' && value !== null && value !== undefined && value !== false),
  );
}

/** Whether a record stands for another entry there than the one with this id. */
function isOthers(record: AnyRecord, pid: string): boolean {
  return !['', pid].includes(firstText(record, 'pipelineCrmId'));
}

/** The partner that an account there is here: it stays one, and its people and deals come in under it. */
function partnerOf({ book }: Run, pid: string, name: string, site: string): AnyRecord | undefined {
  if (book.find('company', pidKey(pid))) return undefined;
  return book.partner(pid) ?? (book.find('company', companyKey(name), siteKey(site)) ? undefined : book.partner('', name, site));
}

export async function takeCompany(run: Run, entry: Entry): Promise<void> {
  const { book, report, extras } = run;
  const company = mapCompany(entry);
  const { pid, name, web, site } = company;
  report.companies.read += 1;
  if (!name && !site) return void (report.companies.skipped += 1);
  const partner = partnerOf(run, pid, name, site);
  if (partner) {
    report.companies.matched += 1;
    return book.rememberPartner(pid, partner);
  }
  const facts = {
    companyPhone: company.phone,
    companyCity: company.city,
    companyState: company.state,
    companyZip: company.postal,
    companyCountry: company.country,
    companyAddress: company.address,
    companyDescription: company.description,
    companyLinkedinUrl: company.linkedIn,
    pipelineCrmId: pid,
  };
  // Branches may share a website.
  const isBranch = (one: AnyRecord): boolean =>
    name !== '' && isOthers(one, pid) && companyKey(name) !== companyKey(firstText(one, 'companyName', 'name'));
  const found =
    book.find('company', pidKey(pid)) ??
    [siteKey(site), companyKey(name), site ? '' : wordKey(name)]
      .map((key) => book.find('company', key))
      .find((one) => one && !isBranch(one));
  if (found) {
    report.companies.matched += 1;
    const website = firstText(found, 'companyUrl', 'url') ? {} : { companyUrl: web, url: web };
    // The name that a company has of its website is nobody's word.
    const named = name && isNamedBySite(found) ? { companyName: name, name, _namedBySite: undefined } : {};
    if (await book.fill('company', found.id, { ...website, ...facts, ...extras('company', 'company', entry, found) }, named))
      report.companies.filled += 1;
    return book.remember('company', pid, found.id);
  }
  const made = filled({
    companyName: name || site,
    name: name || site,
    companyUrl: web,
    url: web,
    ...facts,
    pipelineCrmOwner: company.owner,
    pipelineCrmCreatedAt: company.createdAt,
  });
  const { id } = await book.create('company', { ...made, ...extras('company', 'company', entry, made) });
  report.companies.created += 1;
  await book.remember('company', pid, id);
}

/** That somebody was said to want no mail. It counts once: the user may lift it here, and Pipeline CRM goes on saying so. */
const toldOptOut = '_pipelineCrmOptOut';

export async function takePerson(run: Run, entry: Entry): Promise<void> {
  const { book, report, extras, store, dryRun } = run;
  const person = mapPerson(entry);
  const { pid, firstName, lastName, email, companyName } = person;
  report.people.read += 1;
  const mailDomain = _domainFromEmail(email);
  const domain = isFreeMail(mailDomain) ? '' : mailDomain;
  const company =
    partnerOf(run, person.companyPid, companyName, domain) ??
    book.find('company', pidKey(person.companyPid), companyKey(companyName), siteKey(domain));
  const facts = {
    firstName,
    lastName,
    email,
    altEmail: person.email2,
    phone: person.phone,
    mobile: person.mobile,
    jobTitle: person.jobTitle,
    linkedIn: person.linkedIn,
    personCity: person.city,
    personState: person.state,
    company: firstText(company ?? {}, 'companyName', 'name') || companyName,
    companyId: company?.id ?? '',
    pipelineCrmId: pid,
  };
  const isOut = isSet(entry['unsubscribed']);
  // Colleagues may share an address.
  const isColleague = (one: AnyRecord): boolean => isOthers(one, pid) && !mayBeSameFirstName(firstText(one, 'firstName'), firstName);
  const found =
    book.find('contact', pidKey(pid)) ??
    [mailKey(email), mailKey(person.email2), personKey(firstName, lastName, facts.company)]
      .map((key) => book.find('contact', key))
      .find((one) => one && !isColleague(one));
  if (found) {
    const wasTold = Boolean(Reflect.get(found, toldOptOut));
    report.people.matched += 1;
    // Somebody who is filed under another account stays there.
    const { companyId: _, company: __, ...others } = facts;
    const missing = firstText(found, 'companyId', 'partnerId', 'company') ? others : facts;
    const more = extras('person', 'contact', entry, wasTold ? { ...found, unsubscribed: true } : found);
    if (await book.fill('contact', found.id, { ...missing, ...more })) report.people.filled += 1;
    if (isOut !== wasTold && !dryRun)
      await store.patch('contact', found.id, { [toldOptOut]: isOut || undefined } as object, { reason: 'import' });
    return book.remember('contact', pid, found.id);
  }
  const made = filled({ ...facts, pipelineCrmOwner: person.owner, [toldOptOut]: isOut });
  const { id } = await book.create('contact', { ...made, ...extras('person', 'contact', entry, made) });
  report.people.created += 1;
  await book.remember('contact', pid, id);
}

/** A stage that ends deals in words of its own, such as "Signed", goes by ours. */
function stageFor({ stage, percent, closedAt }: MappedDeal): string {
  const ours = stageOf(stage);
  const ended = closedAt && (percent === 100 ? 'Closed Won' : percent === 0 && 'Closed Lost');
  return ended && !isClosing(ours) ? ended : ours;
}

/** The day on which a deal ended there; of an open one, that on which it is to. */
function closeDayOf({ closedAt, closeDate }: MappedDeal, stage: string): string {
  return closedAt && (isClosing(stage) || !closeDate) ? localDay(new Date(closedAt)) : closeDate;
}

export async function takeDeal(run: Run, entry: Entry): Promise<void> {
  const { book, report, extras, store, dryRun } = run;
  const deal = mapDeal(entry);
  const { pid, name } = deal;
  report.deals.read += 1;
  if (!name) return void (report.deals.skipped += 1);
  const partner = partnerOf(run, deal.companyPid, deal.companyName, '');
  const company = partner ?? book.find('company', pidKey(deal.companyPid), companyKey(deal.companyName));
  const alike = book.find('opportunity', dealKey(name, company?.id));
  // Next year's "Renewal" of the same account is another deal.
  const found = book.find('opportunity', pidKey(pid)) ?? (alike && !isOthers(alike, pid) ? alike : undefined);
  if (found) {
    report.deals.matched += 1;
    await book.fill('opportunity', found.id, { pipelineCrmId: pid, ...extras('deal', 'opportunity', entry, found) });
    return book.remember('opportunity', pid, found.id);
  }
  const stage = stageFor(deal);
  const pids = new Set([deal.primaryPid, ...deal.personPids]);
  const people = [...new Set([...pids].flatMap((one) => book.find('contact', pidKey(one))?.id ?? []))];
  const made = {
    type: 'opportunity',
    name,
    stage,
    amount: deal.amount,
    closeDate: closeDayOf(deal, stage),
    companyId: company?.id ?? '',
    // A partner is no deal's company.
    company: partner ? '' : firstText(company ?? {}, 'companyName', 'name') || deal.companyName,
    url: partner ? '' : firstText(company ?? {}, 'companyUrl', 'url'),
    contactId: people[0] ?? '',
    ...(people.length && { people }),
    owner: '',
    pipelineCrmId: pid,
    ...filled({
      createdAt: deal.createdAt,
      pipelineCrmOwner: deal.owner,
      pipelineCrmStagePercent: deal.percent,
      description: deal.summary,
      lossReason: deal.lossReason,
      lostReason: deal.lossReason,
      stageEnteredAt: deal.closedAt,
      pipelineCrmClosedAt: deal.closedAt,
      pipelineCrmArchived: deal.archived,
      leadSource: deal.source,
    }),
  };
  const { id } = await book.create('opportunity', { ...made, ...extras('deal', 'opportunity', entry, made) });
  if (!dryRun) for (const one of [company?.id ?? [], people].flat()) await store.link(one, id).catch(() => {});
  report.deals.created += 1;
  await book.remember('opportunity', pid, id);
}

export async function takeNote({ book, report, dryRun, addNote }: Run, entry: Entry): Promise<void> {
  const note = mapNote(entry);
  const { notes } = report;
  notes.read += 1;
  if (!note.text) return void (notes.empty += 1);
  const homes: [type: RecordKind, pid: string][] = [
    ['opportunity', note.dealPid],
    ['contact', note.personPid],
    ['company', note.companyPid],
  ];
  const target = homes.flatMap(([type, pid]) => {
    const id = (book.find(type, pidKey(pid)) ?? (type === 'company' ? book.partner(pid) : undefined))?.id;
    return id ? [{ type, id }] : [];
  })[0];
  if (!target) return void (notes.noRecord += 1);
  if (note.rawDate && !note.date) return void (notes.badDate += 1);
  const text = note.category ? `[${note.category}] ${note.text}` : note.text;
  const isNew = dryRun || (await addNote({ target, text, date: note.date, author: note.author, noteId: note.pid }));
  notes[isNew ? 'added' : 'already'] += 1;
}

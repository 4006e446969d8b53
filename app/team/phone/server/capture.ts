// A note from a phone: where it is filed, and what it names that the book lacks.
import { type Account, accountIdOf, accountWith } from '#book/companies/server/door.ts';
import { fmtAmount } from '#book/deals/shared/money.ts';
import { notes } from '#book/notes/server/door.ts';
import { textOf, type Mention, type Note } from '#book/notes/shared/note.ts';
import { parseOpportunity } from '#book/notes/shared/parse/intent.ts';
import { plain, spokenName } from '#book/notes/shared/parse/names.ts';
import { promisedActivityId } from '#book/notes/shared/promise.ts';
import type { ParsedNote } from '#book/notes/shared/parse/parse-note.ts';
import { duplicates } from '#book/records/server/door.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { App } from '#core/server/app.ts';
import { tokenHash } from '#core/server/http/secret.ts';
import { phrase } from '#core/shared/phrase.ts';
import { type AnyRecord, newId } from '#core/shared/records.ts';
import type { MobileAction } from '../shared/log.ts';
import type { Target } from '../shared/near.ts';
import { _mobileResolveEntity, accountCalled, nameParts } from './resolve.ts';

export const fromPhone = 'mobile';

/** Who is on file as Robert is Bob in a note, and a lead is no contact yet; only where one alone can be meant. */
async function knownOtherwise(app: App, { name, companyName }: NonNullable<ParsedNote['newPerson']>): Promise<AnyRecord | undefined> {
  const { firstName, lastName } = nameParts(name);
  const alike = async (type: 'contact' | 'lead'): Promise<AnyRecord[]> => {
    const found = lastName ? await app.use(duplicates)._findDuplicates(type, { firstName, lastName }, 0.97) : [];
    return found.map(({ record }) => record);
  };
  const home = companyName && (await accountCalled(app, companyName));
  const contacts = (await alike('contact')).filter((one) => !companyName || accountIdOf(app.store, one) === home);
  const isThere = (firm: string): boolean => !companyName || !firm || comparableName(firm) === comparableName(companyName);
  const leads = contacts.length ? [] : (await alike('lead')).filter((one) => !one['converted'] && isThere(firstText(one, 'company')));
  const [found, another] = [...contacts, ...leads];
  return another ? undefined : found;
}

/** Reads a note; whom it names may be on file in another way, as a partner or under a longer name. */
export async function readPhoneNote(app: App, text: string): Promise<ParsedNote> {
  const { newPerson, ...others } = await app.use(notes).readNote(text);
  const known = newPerson && (await knownOtherwise(app, newPerson));
  const person = known ? { id: known.id, name: displayName('contact', known) } : others.person;
  const parse: ParsedNote = { ...others, person, ...(newPerson && !known && { newPerson }) };
  const { newCompany, ...rest } = parse;
  const account = newCompany && accountWith(app.store, await accountCalled(app, newCompany.name));
  if (!account) return parse;
  return rest.company.id ? rest : { ...rest, company: { id: account.id, name: account.name } };
}

type Proposal = Pick<MobileAction, 'kind' | 'args' | 'preview'>;

function proposalOf({ newPerson, newCompany, company }: ParsedNote, account: Account | undefined): Proposal | undefined {
  if (!newPerson) return newCompany && { kind: 'add_company', args: { name: newCompany.name }, preview: `Add account ${newCompany.name}` };
  const { name, title = '', companyName } = newPerson;
  const firmName = account?.name || companyName || company.name || newCompany?.name || '';
  const record = { ...nameParts(name), jobTitle: title, companyId: account?.id ?? '', company: firmName };
  const preview = `Add ${name}${phrase(' (', title, ')')}${phrase(account ? ' to ' : ' — new account ', companyName && firmName)}`;
  return { kind: 'add_contact', args: { record, companyName: account ? '' : firmName }, preview };
}

/** A note that asks for a deal proposes it, with what it could not tell. Written on an account, it seldom names that again. */
function dealOf(text: string, { intent, company }: ParsedNote, account: Account | undefined, written: number): Proposal | undefined {
  if (intent?.kind !== 'opportunity') return undefined;
  const { datePhrase: _, warnings, ...deal } = parseOpportunity(text, { company: account ?? company }, new Date(written));
  const terms = [
    deal.amount === null ? '' : fmtAmount(deal.amount),
    phrase('closing ', nearDay(deal.closeDate, new Date(written))),
    ...warnings,
  ].filter(Boolean);
  return { kind: 'add_opportunity', args: { deal }, preview: `Add the deal ${deal.name} (${terms.join(', ')})` };
}

/** Gives the number of new proposals: one that the note has had already, run or dismissed, is not made again. */
export async function _mobileProposeNewRecords(app: App, note: Note, parse: ParsedNote): Promise<number> {
  // Somebody from another firm does not belong to the account that the note is filed under.
  const ownFirm = parse.newPerson?.companyName;
  const account = accountWith(app.store, ownFirm ? await accountCalled(app, ownFirm) : note.companyId);
  const subject = ({ kind, args }: Proposal): string | undefined => args.name ?? args.record?.name ?? kind;
  const had = new Set((await app.store.find('mobile_action', { noteId: note.id })).map(subject));
  const about = { noteId: note.id, entityType: account ? 'company' : '', entityId: account?.id ?? '', capturedAt: note.capturedAt ?? '' };
  const written = Date.parse(note.capturedAt ?? '') || app.now();
  const found = [proposalOf(parse, account), dealOf(textOf(note), parse, account, written)];
  const proposals = found.filter((proposal) => proposal !== undefined).filter((proposal) => !had.has(subject(proposal)));
  for (const proposal of proposals) {
    await app.store.put('mobile_action', { id: newId('MAct-'), ...proposal, tool: proposal.kind, ...about, status: 'proposed' });
  }
  const named = phrase(' person=', parse.newPerson?.name) + phrase(' company=', parse.newCompany?.name);
  if (proposals.length) app.log(`[mobile] note ${note.id} names records you do not have — proposed${named}`);
  return proposals.length;
}

export interface Captured {
  /** What the phone sends again under the same key is the note that it has become. */
  key?: string | undefined;
  text: string;
  capturedAt?: string;
  /** The record it belongs to, or words that name it; without either, the note itself may tell. */
  target?: Target;
  about?: string;
}

/** Where a note can be filed. */
export interface Place {
  type: Target['type'] | 'lead';
  id: string;
}

/** The record that a note belongs to: the one it was said to be about, else the one it names. */
export async function targetOf(
  app: App,
  { target, about }: { target?: Target | undefined; about?: string | undefined },
  { person, company }: ParsedNote,
): Promise<Place | undefined> {
  if (target || about) return target ?? _mobileResolveEntity(app, about ?? '');
  if (person.id) return { type: app.store.get('lead', person.id) ? 'lead' : 'contact', id: person.id };
  return company.id ? { type: 'company', id: company.id } : undefined;
}

/**
 * Whom a note names besides the record that it is filed on: it stands on their page too. A first name alone means somebody of
 * that account, and nobody who is called so elsewhere.
 */
function namedBesides({ store }: App, text: string, { person }: ParsedNote, { type, id }: Place): Mention[] {
  const contact = person.id && person.id !== id ? store.get('contact', person.id) : null;
  if (!contact) return [];
  const name = plain(spokenName(contact));
  const isWhole = name.includes(' ') && plain(text).includes(name);
  const account = type === 'company' ? id : firstText(store.get(type, id) ?? {}, 'companyId', 'partnerId');
  const isOfAccount = account !== '' && firstText(contact, 'companyId', 'partnerId') === account;
  return isWhole || isOfAccount ? [{ type: 'contact', id: contact.id, label: person.name }] : [];
}

/** A note that can't be placed is kept all the same, unfiled. */
export async function captureNote(app: App, captured: Captured): Promise<Note> {
  const { key, text, about: aboutText } = captured;
  const id = key ? `Note-${tokenHash(key).slice(0, 16)}` : newId('Note-', 8);
  const known = app.store.get('note', id);
  if (known) return known;
  const appliedAt = new Date(app.now()).toISOString();
  const capturedAt = captured.capturedAt ? new Date(captured.capturedAt).toISOString() : appliedAt;
  const mobileParse = await readPhoneNote(app, text);
  const target = await targetOf(app, captured, mobileParse);
  const mobileTags = [...new Set(text.match(/(?<=(?:^|\s)#)[\p{L}\p{N}_-]+/gu))];
  const fields = {
    id,
    text,
    date: capturedAt,
    origin: 'entity-note',
    source: fromPhone,
    capturedAt,
    appliedAt,
    aboutText,
    mobileParse,
    mobileTags,
  };
  const mentions = target ? namedBesides(app, text, mobileParse, target) : [];
  const note = target
    ? await app.use(notes).addNoteToEntity(target.type, target.id, { ...fields, ...(mentions.length && { mentions }) })
    : await app.store.put('note', { ...fields, mobileUnfiled: true });
  if (!note) throw new Error('The note could not be saved.');
  if (target) await followUp(app, note);
  await _mobileProposeNewRecords(app, note, mobileParse);
  return note;
}

/** A promise in a filed note becomes a task. */
export async function followUp(app: App, note: Note): Promise<void> {
  await app.use(notes).followNote(note);
  const task = app.store.get('activity', promisedActivityId(note));
  if (task && !note.mobileCreated) await app.store.patch('note', note.id, { mobileCreated: [task.subject ?? 'Follow up'] });
}

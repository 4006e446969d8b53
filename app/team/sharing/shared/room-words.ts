// What is said of a room: to an AI, and about who is at its other end.
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { SharedNode } from './room-view.ts';
import type { SharedRoom } from './share-routes.ts';

const unsaid: ReadonlySet<string> = new Set(['id', 'cardId', 'sharedBy', 'sharedFromRoom']);
const unedited: ReadonlySet<string> = new Set([...unsaid, 'createdAt', 'updatedAt', 'stageEnteredAt', 'companyId']);

/** The account, its people and its notes, a line each. */
export function accountSummary({ title, rootType }: SharedRoom, nodes: readonly SharedNode[]): string {
  const account = nodes.find(({ share, entityType }) => share === 'shared' && entityType === (rootType || 'company'))?.payload ?? {};
  const all = (type: string): SharedNode[] => nodes.filter(({ entityType }) => entityType === type);
  const people = all('contact').map(({ payload = {}, label }) => displayName('contact', payload) || label);
  const notes = all('note').map(({ payload = {} }) => firstText(payload, 'text', 'content'));
  const fields = Object.entries(account).filter(([key, value]) => value && typeof value !== 'object' && !unsaid.has(key));
  return [
    `Account: ${title || firstText(account, 'name') || 'Unknown'}`,
    ...fields.map(([key, value]) => `${key}: ${String(value)}`),
    ...(people.length ? [`Contacts: ${people.join(', ')}`] : []),
    ...(notes.length ? [`Notes: ${notes.join(' | ')}`] : []),
  ].join('\n');
}

/** Whether a company holds its name under its older field too. */
export function isNamedTwice({ name, companyName }: Fields): boolean {
  return Boolean(companyName) && name === companyName;
}

/** The fields of a shared account that can be typed over, with their texts. */
export function editableFields(account: Fields): [key: string, text: string][] {
  const fields = Object.entries(account)
    .filter(([key, value]) => value !== undefined && typeof value !== 'object' && !unedited.has(key))
    .filter(([key]) => key !== 'name' || !isNamedTwice(account))
    .map(([key, value]): [string, string] => [key, String(value)]);
  return fields.some(([key]) => key === 'name' || key === 'companyName') ? fields : [['name', ''], ...fields];
}

export function _roomCollabLabel({ collaborators = [], ownerEmail }: SharedRoom, iAmSender: boolean): string {
  if (!iAmSender) return `shared by ${ownerEmail || 'the sender'}`;
  const people = collaborators.map(({ name, company, email }) => {
    const written = name || company || email || 'Recipient';
    return email && email !== written ? `${written} (${email})` : written;
  });
  return people.length ? `shared with ${people.join(', ')}` : 'not shared with anyone yet';
}

/** The name beside the badge of a room's direction. */
export function otherParty({ collaborators = [], ownerEmail, ownerInstallId = '' }: SharedRoom, iAmSender: boolean): string {
  if (!iAmSender) return ownerEmail || `Sender ${ownerInstallId.slice(0, 6)}`;
  const [first = 'no one yet', ...more] = new Set(collaborators.flatMap(({ company, name, email }) => company || name || email || []));
  return more.length ? `${first} +${more.length}` : first;
}

/** Fills the merge variables of a mail that is written in a room. */
export function _roomEmailSubst(text: string, contact: Fields = {}, companyName = ''): string {
  const values: Record<string, string> = {
    FirstName: firstText(contact, 'firstName') || firstNameOf(firstText(contact, 'name')),
    LastName: firstText(contact, 'lastName'),
    Company: firstText(contact, 'company') || companyName,
    Email: firstText(contact, 'email'),
    JobTitle: firstText(contact, 'title'),
    Url: firstText(contact, 'url'),
  };
  return text.replace(/\{\{(FirstName|LastName|Company|Email|JobTitle|Url)\}\}/g, (_, name: string) => values[name] ?? '');
}

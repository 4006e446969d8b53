// Mails and zones, cut down to what a phone shows of them.
import { firstText } from '#book/records/shared/first-text.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { bareLinks } from '#mail/filing/shared/links.ts';
import { directionOf, timeOf, type AnyMail, type MailTable } from '#mail/mailbox/shared/message.ts';
import { _emailThreadSegments } from '#mail/mailbox/shared/reading/segments.ts';
import { _ebStripSignature } from '#mail/mailbox/shared/reading/without-signature.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';

export interface Sender {
  name: string;
  email: string;
}
export type MailLine = Record<string, string>;

const textsOf = (record: object, fields: string): Record<string, string> =>
  Object.fromEntries(fields.split(' ').map((field) => [field, firstText(record, field)]));

/** Without what it quotes and without its signature; `signedBy` ends a mail of the user's own. */
function ownWords(body: string, signedBy: string): string {
  const first = _emailThreadSegments(body)[0]?.text || body.replace(/<[^<>]*>/g, ' ');
  const lines = (_ebStripSignature(first) || first).split('\n').map((line) => line.trimEnd());
  const signed = signedBy ? lines.findIndex((line, at) => at > 0 && line.trim().toLowerCase() === signedBy.trim().toLowerCase()) : -1;
  const words = (signed > 0 && lines.slice(0, signed).join('\n').trim()) || lines.join('\n');
  return bareLinks(words)
    .replace(/\n{3,}/g, '\n\n')
    .trim()
    .slice(0, 6000);
}

export function _mailRow(mail: AnyMail, table: MailTable, me: Sender): MailLine {
  const direction = directionOf(mail, table);
  const own = direction === 'out' ? me : { name: '', email: '' };
  const from = mail.from || mail.fromAddr || own.email;
  const name = from.replace(/<[^<>]*>|"|\[mailto:[^\]]*\]/g, '').trim();
  return {
    ...textsOf(mail, 'id subject kind status contactId companyId messageId'),
    to: [mail.to ?? []].flat().join(', '),
    direction,
    sentAt: timeOf(mail),
    from,
    fromEmail: firstAddress(from).toLowerCase(),
    fromName: (name.includes('@') ? '' : name) || own.name,
    text: ownWords(firstText(mail, 'bodyText', 'text', 'body'), own.name),
    updatedAt: mail.updatedAt || timeOf(mail),
  };
}

function questionOf({ at, name = '', text = '' }: Act, { content }: Zone): object {
  const entry = content?.qa?.find((asked) => asked.at === at);
  const given = entry?.answers?.length ? entry.answers : entry?.a ? [{ a: entry.a, name: '', at: entry.answeredAt }] : [];
  const answers = given.map(({ a = '', name = '', at = '' }) => ({ a: a.slice(0, 2000), name, at }));
  return { at, name, text: text.slice(0, 2000), answers };
}

function inputOf({ kind, at, name = '', formTitle, requested, fields = {} }: Act): object {
  const title = formTitle || (kind === 'form' ? 'Form' : requested ? 'Quote requested' : 'Quote metrics');
  const entries = Object.entries(fields).slice(0, 60);
  return { at, name, title, fields: entries.map(([key, value]) => ({ k: key.slice(0, 120), v: String(value ?? '').slice(0, 400) })) };
}

export function zoneEntry(zone: Zone): Record<string, unknown> {
  const { views = [], acts = [] } = Object.groupBy(zone.activity ?? [], ({ kind }) => (kind === 'view' ? 'views' : 'acts'));
  return {
    ...textsOf(zone, 'id title entityName entityId url publishedAt unpublishedAt variant'),
    lastViewAt: views.at(-1)?.at ?? '',
    lastActivityAt: zone.activity?.at(-1)?.at ?? '',
    views: views.length,
    people: Object.keys(zone.content?.viewers ?? {}).length,
    recent: acts
      .slice(-10)
      .map((act) => ({ ...textsOf(act, 'kind name at'), text: firstText(act, 'text', 'taskLabel', 'label').slice(0, 200) })),
    questions: acts
      .filter(({ kind }) => kind === 'question')
      .slice(-30)
      .map((act) => questionOf(act, zone)),
    inputs: acts
      .filter(({ kind, fields }) => (kind === 'form' || kind === 'quote') && fields)
      .slice(-20)
      .map(inputOf),
    updatedAt: zone.updatedAt || zone.publishedAt || '',
  };
}

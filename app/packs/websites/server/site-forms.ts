import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { newId } from '#core/shared/records.ts';
import { contactAt } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { hasLeft, isActive, type ClubMember } from '#packs/club/shared/club.ts';
import { normal, pointsAt, str } from '#packs/registry/shared/fields.ts';
import type { FormKind } from '../shared/website.ts';
import type { FormTarget, SiteForm, WebLead } from './door.ts';

/** What each form becomes: the source of its lead, and its title when the message gives none. */
export const KINDS: { readonly [kind in FormKind]: { source: string; label: string } } = {
  contact: { source: 'website', label: 'Contact form' },
  club_join: { source: 'website · join', label: 'Join form' },
  home_valuation: { source: 'home valuation', label: 'Home value form' },
  listing_question: { source: 'website · listing', label: 'Listing question' },
  brand_inquiry: { source: 'brand inquiry', label: 'Brand inquiry' },
};
const isKind = (kind: string): kind is FormKind => Object.hasOwn(KINDS, kind);

/** Reads the message that a form of the site sends; nothing for any other message. */
export function parse(message: unknown): SiteForm | undefined {
  const [first = '', ...lines] = String(message ?? '')
    .replaceAll('\r', '')
    .split('\n');
  const [, written = '', titled = ''] = /^\s*SITE FORM:\s*([a-z_]{2,30})\s*[·-]\s*(.*)$/.exec(first) ?? [];
  if (!written) return undefined;
  const kind = isKind(written) ? written : 'contact';
  const fields = new Map<string, string>();
  let read = 0;
  for (; read < lines.length; read++) {
    const [, label = '', value = ''] = /^(\p{L}[\p{L} '’-]{0,40}):\s*(.*)$/u.exec(lines[read]!) ?? [];
    if (!label) break;
    fields.set(label.trim(), value.trim().slice(0, 500));
  }
  return {
    kind,
    title: titled.trim().slice(0, 140) || KINDS[kind].label,
    fields,
    message: lines.slice(read).join('\n').trim().slice(0, 1800),
    source: KINDS[kind].source,
  };
}

export function notesFor({ fields, message, title }: SiteForm, { p, r }: WebLead): string {
  const [page, from] = [str(p).slice(0, 120), str(r).slice(0, 200)];
  const sent = [`Sent from the website: ${title}`, page, from && `came from ${from}`].filter(Boolean).join(' · ');
  const typed = [[...fields].map(([label, value]) => `${label}: ${value}`).join('\n'), message].filter(Boolean);
  return [...typed, `———\n${sent}`].join('\n\n');
}

/** Where the forms of a published site post, and with which key; without a key no form is drawn. */
export function formTarget(config: Config): FormTarget {
  const key = str(config.leadFormKey);
  const base = address(config, 'leadsPullUrl').replace(/\/(?:pull|submit|register)$/, '');
  return { key: /^lf_[\da-f]{24}$/.test(key) ? key : '', submitUrl: base && `${base}/submit` };
}

async function contactOf(app: App, lead: Lead, source: string): Promise<Contact> {
  const found = await contactAt(app, lead);
  if (found) return found;
  const { first, last } = splitName(str(lead.name) || [lead.firstName, lead.lastName].filter(Boolean).join(' '));
  const email = str(lead.email).toLowerCase();
  const person = { firstName: first, lastName: last, ...(email && { email }), ...(lead.phone && { phone: lead.phone }) };
  return app.store.put('contact', { id: newId('Cont-', 8), ...person, source }, { actor: 'system', reason: 'joined on the website' });
}

/** The rider whom a parent signs up, or the adult who joins. */
async function joinClub(app: App, lead: Lead, form: SiteForm): Promise<void> {
  const { store } = app;
  const contact = await contactOf(app, lead, form.source);
  const own = displayName('contact', contact);
  const name = form.fields.get('Rider name') || str(lead.name) || own;
  // Either parent may sign a child up, also from the address that they share.
  const home = lead.email ? (await app.use(addressIndex)()).withAddress(lead.email) : [];
  const parents = [contact, ...home.flatMap(({ type, id }) => (type === 'contact' ? (store.get('contact', id) ?? []) : []))];
  const namedBy = (member: ClubMember): object[] => [
    member,
    ...str(member.contact)
      .split(/[,;\n]/)
      .map((one) => ({ contact: one })),
  ];
  const isFamily = (member: ClubMember): boolean =>
    !str(member.contact) ||
    namedBy(member).some((one) =>
      parents.some((parent) => pointsAt(one, 'contact', { id: parent.id, name: displayName('contact', parent) })),
    );
  const known = (await store.find('club_member')).find((member) => normal(member.name) === normal(name) && isFamily(member));
  if (!known) {
    const member = {
      name,
      status: 'Interested',
      role: (form.fields.get('Joining as') ?? '').replace(/^An? /, '').replace(/^./, (letter) => letter.toUpperCase()),
      contact: own,
      contactRef: `contact:${contact.id}`,
      vertical: 'club',
    };
    const { id } = await store.put(
      'club_member',
      { id: newId('Member-'), ...member },
      { actor: 'system', reason: 'joined on the website' },
    );
    await store.link(id, contact.id);
    await store.link(id, lead.id);
  } else if (!isActive(known)) {
    // A family that comes back is to be seen among the new ones.
    if (hasLeft(known)) await store.patch('club_member', known.id, { status: 'Interested' }, { actor: 'system' });
    await store.link(known.id, lead.id);
  }
  await store.link(lead.id, contact.id);
}

export function leadFields(webLead: WebLead): Partial<Lead> | undefined {
  const form = parse(webLead.message);
  const brand = form?.fields.get('Brand');
  return form && { source: form.source, notes: notesFor(form, webLead), ...(brand && { company: brand }) };
}

/** Gives the lead its source and readable notes; one who joins a club becomes a contact and a member too. */
export async function formLanded(app: App, lead: Lead, webLead: WebLead): Promise<boolean> {
  const form = parse(webLead.message ?? lead.notes);
  if (!form) return false;
  const landed = await app.store.patch(
    'lead',
    lead.id,
    { source: form.source, notes: notesFor(form, webLead) },
    { actor: 'system', onlyChanges: true },
  );
  if (landed && form.kind === 'club_join') await joinClub(app, landed, form);
  return true;
}

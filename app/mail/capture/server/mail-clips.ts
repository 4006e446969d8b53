/** What is taken out of a mail by hand: a phone number, a picture, and who an address is. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { refuse } from '#core/server/reply.ts';
import { isTableName } from '#core/shared/records.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { type Account, meantType } from '#book/companies/server/door.ts';
import { _addrKey } from '#book/records/shared/address-key.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { eachNumber, numberIn } from '#book/records/shared/phone-number.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { _zvBareAddr } from '#mail/inbox/shared/turns/names.ts';
import { type Phone, phoneFields, readPhone } from '#outreach/texts/shared/phone.ts';
import { addPhone, contactLookup, fetchPicture, resolvePlace, type ContactMatch, type PlaceMatch } from '../shared/mail-clips.ts';
import { readAddress, type StreetAddress } from '../shared/street-address.ts';

const mostBytes = 5 * 1024 * 1024;
const patienceMs = 15_000;

export async function contactsAt({ store, use }: App, email: string): Promise<ContactMatch[]> {
  const known = (await use(addressIndex)()).withAddress(email).filter(({ type }) => type === 'contact');
  const matches = known.flatMap(({ id }): ContactMatch[] => {
    const contact = store.get('contact', id);
    if (!contact) return [];
    const isOwn = _zvBareAddr(contact.email) === email;
    return [{ id, name: displayName('contact', contact), ...(isOwn && { via: 'email' }) }];
  });
  return matches.toSorted((a, b) => Number(Boolean(b.via)) - Number(Boolean(a.via)));
}

/** Whether a field has a number already: the same line and extension, or one from abroad as it is dialled there. */
export function holds(field: string, { key, digits }: Phone): boolean {
  const [whole = '', ...parts] = eachNumber(field);
  const isDialledThere = key.startsWith('+') ? numberIn(digits) : undefined;
  return (readPhone(whole) ? [whole] : [whole, ...parts]).some((one) => readPhone(one)?.key === key || isDialledThere?.(one));
}

/** Only a picture of a public address, by what its bytes are and not by what the server calls them. */
async function pictureAt({ fetch }: App, url: string): Promise<{ data: string; mime: string } | undefined> {
  const answered = await fetch('a picture of a mail', url, { outside: true, signal: AbortSignal.timeout(patienceMs) });
  const mime = answered.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase() ?? '';
  if (!answered.ok || !/^image\/[\w.+-]+$/.test(mime)) return undefined;
  const bytes = await bodyUpTo(answered, mostBytes + 1);
  return bytes.length > mostBytes || !bytes.length ? undefined : { data: bytes.toString('base64'), mime };
}

/** The records of a type that stand at an address. */
async function recordsAt({ store }: App, type: string, { street, unit, city }: StreetAddress): Promise<PlaceMatch[]> {
  if (!isTableName(type)) return [];
  const [key, matches]: [string, PlaceMatch[]] = [_addrKey(street, unit), []];
  const fields = ['name', 'title', 'address', 'street', 'unit', 'city', 'town'] as const;
  await eachInSteps(await store.findLiteSoon(type, fields), (record) => {
    const written = readAddress(firstText(record, 'address', 'street', 'name'));
    const own = _addrKey(written?.street || firstText(record, 'street', 'address'), firstText(record, 'unit') || written?.unit);
    const town = firstText(record, 'city', 'town') || written?.city || '';
    const isSame = own === key && (!town || !city || town.toLowerCase() === city.toLowerCase());
    if (isSame) matches.push({ type, id: record.id, name: displayName(type, record) || firstText(record, 'address') });
    return matches.length < 10;
  });
  return matches;
}

export const answerMailClips: Answered[] = [
  answer(contactLookup, { email: z.string() }, async ({ email }, app) => {
    const address = _zvBareAddr(email);
    return { ok: true, matches: address ? await contactsAt(app, address) : [] };
  }),
  answer(addPhone, { entityType: z.enum(['contact', 'company']), entityId: z.string(), phone: z.string() }, async (sent, { store }) => {
    const id = sent.entityId;
    const type = meantType(store, sent.entityType, id) as 'contact' | Account['type'];
    const phone = readPhone(sent.phone);
    if (!phone) return refuse(400, 'That is no phone number.');
    const record = store.get(type, id);
    if (!record) return refuse(404, 'That record is not there any more.');
    const field = type === 'company' ? 'companyPhone' : 'phone';
    const before = firstText(record, field, 'phone').trim();
    const others = type === 'contact' ? phoneFields.map((one) => firstText(record, one)) : [];
    if ([before, ...others].some((one) => holds(one, phone))) return { ok: true, already: true, phone: before };
    const after = before ? `${before}, ${phone.display}` : phone.display;
    const stored = await store.patch(type, id, { [field]: after });
    return { ok: true, phone: stored ? firstText(stored, field) : after };
  }),
  answer(fetchPicture, { url: z.url({ protocol: /^https?$/ }) }, async ({ url }, app) => {
    const picture = await pictureAt(app, url).catch(() => undefined);
    return picture ? { ok: true, ...picture } : refuse(400, 'There is no picture to be had at that address.');
  }),
  answer(resolvePlace, { text: z.string().max(6000), types: z.array(z.string()).max(10) }, async ({ text, types }, app) => {
    const addr = readAddress(text);
    if (!addr) return { ok: false, error: 'That does not read as an address.' };
    const matches: PlaceMatch[] = [];
    for (const type of types) matches.push(...(await recordsAt(app, type, addr)));
    return { ok: true, addr, matches };
  }),
];

/** Files what a buyer sent by the agent's link: the contact, the search, their page, a note and a proposal. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { proposals } from '#ai/agents/server/door.ts';
import { isSet } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { notes } from '#book/notes/server/door.ts';
import { text } from '#book/records/shared/first-text.ts';
import { _digits } from '#book/records/shared/phone-number.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { isFinished } from '../../shared/buyer-zone.ts';
import { chips, fmtMoney } from '../../shared/find/chips.ts';
import { clean, type BuyerProfile } from '../../shared/find/buyer-profile.ts';
import { kinds as homeKinds } from '../../shared/find/words.ts';
import type { BuyerAnswer, FindContact, FindInbox } from '../../shared/find/find.ts';
import type { BuyerNeed, BuyerZone } from '../../shared/home-records.ts';
import { _bzNameFor } from '../../shared/zone-content.ts';
import { contactIndex } from '../contact-index.ts';
import { isSearching, searches } from '../matching/searches.ts';
import { ownContact } from '../own-contact.ts';
import { _bzZonesForContact } from '../zones/zone-records.ts';

export const SOURCE = 'Find my home link';
const notesLine = 'From the Find my home link: ';

const blank = (value: unknown): boolean => text(value) === '';
const fullNumber = (value: unknown): string => _digits(value).replace(/^1(?=\d{10}$)/, '');

/** The consent and the agent question, as the buyer answered them. */
function stampContact(contact: Partial<Contact>, given: FindContact, phoneIsTheirs: boolean, now: string): Partial<Contact> {
  // A text goes to the number on file, so the consent must be for that one.
  const consents = given.textConsent && phoneIsTheirs && !contact.textOptOut && !isSet(contact.textConsent);
  return {
    ...(consents && { textConsent: true, textConsentAt: now, textConsentVia: 'find_my_home' }),
    ...(given.hasAgent && blank(contact.hasAgent) && { hasAgent: given.hasAgent === 'yes' ? 'Yes' : 'No' }),
  };
}

interface Found {
  contact: Contact;
  made: boolean;
  how: FindInbox['matchedBy'];
}
/** `lastId` is the contact of what they sent before under the same address, which the agent may have put right since. */
async function upsertContact(app: App, given: FindContact, lastId: string | undefined): Promise<Found> {
  const { store } = app;
  const now = new Date(app.now()).toISOString();
  const index = await app.use(contactIndex)();
  const email = given.email.trim().toLowerCase();
  const byEmail = email ? index.byEmail(email) : undefined;
  const byPhone = _digits(given.phone).length >= 7 ? index.byPhone(given.phone, given.first) : undefined;
  const id = byEmail ?? byPhone ?? (email ? lastId : undefined);
  const known = id ? store.get('contact', id) : null;
  if (known) {
    const phoneIsTheirs = blank(known.phone) || fullNumber(known.phone) === fullNumber(given.phone);
    const fill = { email, phone: given.phone, firstName: given.first, lastName: given.last, contactType: 'Buyer' };
    const filled = Object.entries(fill).filter(([key, value]) => value && blank(known[key as keyof Contact]));
    const change = { ...Object.fromEntries(filled), ...stampContact(known, given, phoneIsTheirs, now) };
    const contact = Object.keys(change).length ? await store.patch('contact', known.id, change, { actor: 'system' }) : known;
    return { contact: contact ?? known, made: false, how: byPhone && !byEmail ? 'phone' : 'email' };
  }
  const { first: firstName, last: lastName, phone } = given;
  const made = { id: newId('Con-', 5), firstName, lastName, email, phone, contactType: 'Buyer', source: SOURCE };
  return { contact: await store.put('contact', { ...made, ...stampContact({}, given, true, now) }), made: true, how: 'new' };
}

const KIND_MAP: { readonly [kind: string]: string } = {
  Manufactured: 'Manufactured home, Mobile home',
  Farm: 'Farm, Acreage',
};
const FIN_MAP: { readonly [financing: string]: string } = { 'Getting pre-approved': 'Loan', 'Needs a lender': 'Loan' };

/** The fields of a search, and what has none. */
function profileToNeed(profile: BuyerProfile): { fields: { [field: string]: string | number }; extra: string[] } {
  const { priceMin, priceMax, bedsMin, bathsMin, sqftMin, sqftMax, lotMinAcres, preApproved, preApprovedAmount, financing, timeline } =
    profile;
  const whole = (value: number | null): number => Math.round(value ?? 0);
  const all = {
    priceMin: whole(priceMin),
    priceMax: whole(priceMax),
    bedsMin: text(bedsMin || ''),
    bathsMin: text(bathsMin || ''),
    sqftMin: sqftMin ? String(whole(sqftMin)) : '',
    areas: profile.areas.map(({ name }) => name).join(', '),
    propertyTypes: profile.kinds.map((kind) => KIND_MAP[kind] ?? kind).join(', '),
    mustHaves: profile.mustHaves.join(', '),
    dealBreakers: profile.dealBreakers.join(', '),
    motivation: profile.motivation.join(', '),
    timeline: timeline ?? '',
    financingType: FIN_MAP[financing ?? ''] ?? financing ?? '',
    preApproved: preApproved === null ? '' : preApproved ? 'Yes' : 'No',
    preApprovalAmount: whole(preApprovedAmount),
  };
  const extra = [
    sqftMax && `Up to ${whole(sqftMax).toLocaleString('en-US')} sq ft`,
    lotMinAcres && `At least ${lotMinAcres} ${lotMinAcres === 1 ? 'acre' : 'acres'}`,
    ...profile.extras,
  ];
  // A budget is one wish: who now says "over 400k" is no longer "up to 300k".
  const { priceMin: least, priceMax: most } = all;
  const said: { [field: string]: string | number } = least || most ? { priceMin: least || '', priceMax: most || '' } : {};
  // Nor does "no condos" go with the condo that they once wanted.
  if (profile.dealBreakers.some((one) => homeKinds.some(([kind]) => kind === one))) said['propertyTypes'] = '';
  return {
    fields: { ...said, ...onlyFilled(all) },
    extra: extra.filter((one) => typeof one === 'string'),
  };
}

/** The link refreshes what it wrote itself; what the agent changed since stays. */
function mergeInto(need: BuyerNeed, fields: { [field: string]: string | number }): { change: Partial<BuyerNeed>; changed: string[] } {
  const own: { [field: string]: unknown } = { ...need.findVals };
  const change: { [field: string]: unknown } = {};
  const changed: string[] = [];
  for (const [field, value] of Object.entries(fields)) {
    const now = (need as unknown as { [field: string]: unknown })[field];
    const isOwn = Object.hasOwn(own, field) && String(own[field]) === String(now ?? '');
    if (!blank(now) && Number(now) !== 0 && !isOwn) continue;
    if (String(now ?? '') !== String(value)) changed.push(field);
    change[field] = own[field] = value;
  }
  return { change: { ...change, findVals: own }, changed };
}

async function upsertNeed(app: App, contact: Contact, answer: BuyerAnswer): Promise<{ need: BuyerNeed; made: boolean; changed: string[] }> {
  const service = app.use(searches);
  const open = (await service._bnNeedsForContact(contact.id)).find(isSearching);
  const need = open ?? (await service._bnCreateFor(contact));
  const { fields, extra } = profileToNeed(clean(answer.profile));
  const { change, changed } = mergeInto(need, fields);
  const own = text(need.notes)
    .split('\n')
    .filter((line) => !line.startsWith(notesLine));
  const written = [own.join('\n').trim(), extra.length ? notesLine + extra.join('; ') : ''].filter(Boolean).join('\n');
  if (written !== text(need.notes)) changed.push('notes');
  const stored = await app.store.patch(
    'buyer_need',
    need.id,
    { ...change, notes: written, searchStatus: 'Active', findRowId: answer.id, findSource: SOURCE },
    { actor: 'system' },
  );
  return { need: stored ?? need, made: !open, changed };
}

async function matchesFor(app: App, need: BuyerNeed): Promise<number> {
  const service = app.use(searches);
  let good = 0;
  try {
    const result = await service._bnMatches(need, { bake: true });
    good = result.counts.high + result.counts.mid;
    await service._bpMarkSeen(need, result).catch(() => {});
  } catch (error) {
    app.log(`[find] matches: ${reasonOf(error)}`);
  }
  await service._bnFitBake(true).catch(() => {});
  return good;
}

async function zoneFor(app: App, contact: Contact): Promise<{ zone: BuyerZone; made: boolean }> {
  await ownContact(app);
  const known = _bzZonesForContact(app, contact.id).find((zone) => !isFinished(zone));
  if (known) return { zone: known, made: false };
  const made = { id: newId('Bzn-', 5), name: _bzNameFor([contact]), stage: 'search', status: 'Active', source: SOURCE };
  const zone = await app.store.put('buyer_zone', made);
  await app.store.link(zone.id, contact.id).catch(() => {});
  return { zone, made: true };
}

const ANSWER_LABEL: { readonly [key: string]: string } = {
  where: 'Where',
  budget: 'Budget',
  rooms: 'Bedrooms',
  when: 'When',
  money: 'Paying',
};
const MONEY_WORDS: { readonly [answer: string]: string } = {
  preapproved: 'Pre-approved',
  working: 'Working on it',
  cash: 'Paying cash',
  lender: 'Needs a lender',
  unsure: 'Not sure yet',
};

export function answerText(key: string, answer: unknown): string {
  if (Array.isArray(answer)) return answer.join(', ');
  const given = text(answer);
  if (key === 'money') return MONEY_WORDS[given] ?? given;
  if (key === 'rooms') return /^\d+$/.test(given) ? `${given}+` : given;
  if (key !== 'budget') return given;
  if (given === 'unsure') return 'Not sure yet';
  const [, low, high] = /^(\d*)-(\d*)$/.exec(given) ?? [];
  if (low === undefined) return given;
  if (!high) return `${fmtMoney(Number(low))}+`;
  return Number(low) ? `${fmtMoney(Number(low))}–${fmtMoney(Number(high))}` : `Under ${fmtMoney(Number(high))}`;
}

export function noteText({ count = 1, words, profile, answers, contact }: BuyerAnswer, earlier: readonly string[]): string {
  const groups = chips(clean(profile)).filter(({ items }) => items.length);
  const tapped = Object.entries(answers ?? {}).filter(([key, answer]) => ANSWER_LABEL[key] && !blank(answer));
  const others = earlier.filter((one) => one.trim() && one !== words);
  return [
    `From your Find my home link${count > 1 ? ` (updated ${count - 1}x)` : ''}.`,
    ...(words.trim() ? ['', 'In their words:', `“${words}”`] : []),
    ...(groups.length ? ['', ...groups.map(({ group, items }) => `${group}: ${items.map(({ label }) => label).join(', ')}`)] : []),
    ...(tapped.length
      ? ['', 'What they tapped:', ...tapped.map(([key, answer]) => `  ${ANSWER_LABEL[key]}: ${answerText(key, answer)}`)]
      : []),
    ...(contact.hasAgent === 'yes' ? ['', 'They said they already work with an agent.'] : []),
    ...(others.length ? ['', 'Earlier, they wrote:', ...others.map((one) => `“${one}”`)] : []),
  ].join('\n');
}

/** One proposal at most waits for each buyer: a newer one takes the place of the last. */
async function tellAgent(app: App, row: FindInbox, name: string): Promise<string> {
  const queue = app.use(proposals);
  const stamp = `find:${row.id}:${row.version}`;
  try {
    if (await queue.seen(stamp)) return '';
    const resolvedAt = new Date(app.now()).toISOString();
    for (const { id, action } of await queue.pending())
      if (action?.['rowId'] === row.id)
        await app.store.patch('automation_pending', id, { status: 'superseded', resolvedAt }, { actor: 'system' });
    const fits = row.matches ? `${counted(row.matches, 'home')} fit` : 'no fits yet';
    const { words } = row;
    const proposal = await queue.propose({
      kind: 'qvl.find_buyer',
      job: 'find_buyer',
      entityType: 'contact',
      entityId: row.contactId,
      who: name,
      title: `New buyer from your link: ${name} — ${fits}`,
      why: [
        row.matches
          ? `${counted(row.matches, 'home')} ${row.matches === 1 ? 'fits' : 'fit'} what they want`
          : 'No home on the market fits yet — new ones are checked as they come in',
        words.trim() && `In their words: “${words.slice(0, 180)}${words.length > 180 ? '…' : ''}”`,
        `Send builds their Rudi Zadu from your template and sends it from your mailbox${row.textOk ? ', with a text' : ''}.`,
      ].filter((one) => typeof one === 'string' && one !== ''),
      action: { type: 'find_zone_send', rowId: row.id },
      stamp,
    });
    return proposal.id;
  } catch (error) {
    app.log(`[find] waiting-on-you: ${reasonOf(error)}`);
    return '';
  }
}

/** What the buyer wrote before this, the latest last. */
function earlierWords(before: FindInbox | null, words: string): string[] {
  const { words: last = '', earlierWords: earlier = [] } = before ?? {};
  return last.trim() && last !== words && !earlier.includes(last) ? [...earlier, last] : earlier;
}

export async function fileRow(app: App, answer: BuyerAnswer): Promise<FindInbox> {
  const { store } = app;
  const before = store.get('find_inbox', answer.id);
  const { contact, made: contactMade, how } = await upsertContact(app, answer.contact, before?.contactId);
  const { need, made: needMade, changed } = await upsertNeed(app, contact, answer);
  const matches = await matchesFor(app, need);
  const { zone, made: zoneMade } = await zoneFor(app, contact);
  const now = new Date(app.now()).toISOString();
  const words = answer.words.slice(0, 4000);
  const earlier = earlierWords(before, words);
  const noteId = before?.noteId || `Note-find-${answer.id.slice(-12)}`;
  const at = answer.at || now;
  const name = displayName('contact', contact);
  const note = { id: noteId, text: noteText(answer, earlier), date: at, source: SOURCE, kind: 'find_my_home', sentBy: name };
  await app.use(notes).addNoteToEntity('contact', contact.id, note);
  const hasSentMore = Boolean(before && (answer.count || 1) > before.count);
  const row = await store.put('find_inbox', {
    ...before,
    id: answer.id,
    token: answer.token,
    at,
    version: answer.updatedAt || 0,
    count: answer.count || 1,
    contactId: contact.id,
    contactMade: contactMade || (before?.contactMade ?? false),
    matchedBy: before?.matchedBy ?? how,
    needId: need.id,
    needMade: needMade || (before?.needMade ?? false),
    zoneId: zone.id,
    zoneMade: zoneMade || (before?.zoneMade ?? false),
    zoneLive: isLive(zone),
    matches,
    words,
    earlierWords: earlier.slice(-10),
    noteId,
    textOk: Boolean(isSet(contact.textConsent) && !contact.textOptOut && contact.phone),
    filed: changed,
    filedAt: now,
    proposalId: before?.proposalId ?? '',
    // Whoever writes again is new again.
    ...(hasSentMore && { sentAt: undefined, draftId: '' }),
  });
  const proposalId = await tellAgent(app, row, name);
  return (proposalId && (await store.patch('find_inbox', row.id, { proposalId }, { actor: 'system' }))) || row;
}

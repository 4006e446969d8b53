// What the people on a Rudi Zadu do there comes back to the agent: stars, requests to see a home, and questions.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { messages, type Messages } from '#outreach/texts/server/door.ts';
import { answerQuestion } from '#zones/hub/shared/zone.ts';
import { rooms } from '#zones/hub/server/door.ts';
import { viewerOf, type Act } from '#zones/hub/shared/acts.ts';
import type { QaEntry } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { _lfqNorm } from '../../shared/faq.ts';
import type { HomeQuestion, HomesByPerson } from '../../shared/home-records.ts';
import { homeLabel, propertyIdOf } from '../../shared/listing.ts';
import { _sdMoney } from '../../shared/zone-content.ts';
import { _bzBuyers, type Buyer } from '../buyers.ts';
import { listings, personKeys } from '../door.ts';

/** A question that was texted to the agent. */
interface QuestionText {
  at: string;
  code: string;
  sentAt: string;
  /** The message that answered it, and its time. */
  reply?: string;
  repliedAt?: string;
}
declare module '#zones/hub/shared/zone.ts' {
  interface Zone {
    qTexts?: QuestionText[];
    /** The last message on this Mac when the first of them went: no older one is an answer. */
    qTextRowid?: number;
  }
}
const BZ_QTEXT_MAX = 60;

/** A question in another script has a key too, and not only that of the digits in it. */
export const questionKey = (question: string): string =>
  (!/[^\p{Script=Latin}\P{L}]/u.test(question) && _lfqNorm(question)) ||
  (/[\p{L}\p{N}]/u.test(question) ? createHash('sha256').update(question.toLowerCase().trim()).digest('hex').slice(0, 20) : '');

/**
 * Files a question on the home that it is about, and its answer when there is one; an empty answer takes the last one
 * back. Whether the listing was written. Nobody is named there, and nothing is public before the agent says so.
 */
export async function _bzFaqUpsert(
  app: App,
  listingId: string,
  q: string,
  a: string,
  { ask = false, bySeller = false }: { ask?: boolean; bySeller?: boolean } = {},
): Promise<boolean> {
  const listing = app.use(listings)._bzFindListing(listingId);
  const key = questionKey(q);
  if (!listing || !key) return false;
  const now = new Date(app.now()).toISOString();
  const faq = (listing.faq ?? []).filter((entry) => entry?.q).map((entry) => ({ ...entry }));
  const known = faq.find((entry) => (entry.key || questionKey(entry.q ?? '')) === key);
  const made: HomeQuestion = { key, q: q.trim().slice(0, 300), a: '', public: false, source: 'buyer', at: now, updatedAt: now };
  const answered = { a: a.trim().slice(0, 1000), ...(bySeller && { sellerSaid: a.trim().slice(0, 1000) }) };
  let next: HomeQuestion[] = faq;

  if (ask) {
    if (known) Object.assign(known, { key, asked: (known.asked ?? 1) + 1, lastAskedAt: now });
    else next = [...faq, { ...made, asked: 1, lastAskedAt: now }];
  } else if (!a.trim()) {
    if (known?.source !== 'buyer') return false;
    if (known.asked) Object.assign(known, { a: '', updatedAt: now });
    else next = faq.filter((entry) => entry !== known);
  } else if (known) Object.assign(known, { key, ...answered, updatedAt: now });
  else next = [...faq, { ...made, ...answered }];
  return (await app.store.patch(listing._type, listing.id, { faq: next })) !== null;
}

/** Whom a star, a request or an answer is from, among the people on a page. */
export function _ziWho(app: App, buyers: readonly Buyer[], ref: string): Buyer {
  const { _zevirPersonKey } = app.use(personKeys);
  const known = buyers.find(({ id }) => ref === id || ref === `contact:${id}` || ref === _zevirPersonKey(id));
  return known ?? { id: '', email: '', lastName: '', name: ref.startsWith('name:') ? ref.slice('name:'.length) : 'Someone on the zone' };
}

export interface HomeLabel {
  label: string;
  town: string;
  price: string;
  type: string;
}
/** How a home is named; each once for one reader. */
export function makeLabelFor(app: App): (listingId: string) => HomeLabel {
  const known = new Map<string, HomeLabel>();
  return (id) => {
    const listing = known.has(id) ? undefined : app.use(listings)._bzFindListing(id);
    const property = listing && app.store.get('property', propertyIdOf(listing));
    const made = listing
      ? {
          label: homeLabel(listing, property) || id,
          town: [text(property?.city), text(property?.state)].filter(Boolean).join(', '),
          price: _sdMoney(firstText(listing, 'listPrice', 'price')),
          type: listing._type,
        }
      : { label: '', town: '', price: '', type: '' };
    if (!known.has(id)) known.set(id, made);
    return known.get(id)!;
  };
}

/** The key under which somebody's stars are kept: their own, else their name. */
function personKeyOf(app: App, zone: Zone, { ref, name }: Act): string {
  const contactId = viewerOf(zone, ref)?.id;
  return contactId ? app.use(personKeys)._zevirPersonKey(contactId) : `name:${text(name) || 'Someone'}`;
}

type InterestField = 'starredHomes' | 'requestedHomes' | 'hiddenHomes';
const fieldsOf: { readonly [kind: string]: InterestField } = { star: 'starredHomes', see: 'requestedHomes', hide: 'hiddenHomes' };

/** Brings stars and requests onto the record, in the order in which they were given. */
export async function landInterest(app: App, zone: Zone, acts: readonly Act[]): Promise<void> {
  const marks = acts.filter(({ kind, about }) => Object.hasOwn(fieldsOf, kind) && about?.startsWith('listing:'));
  const stored = marks.length ? app.store.get('buyer_zone', zone.entityId ?? '') : null;
  if (!stored) return;
  const maps: { [Field in InterestField]?: HomesByPerson } = {};
  for (const act of marks.toSorted((a, b) => a.at.localeCompare(b.at))) {
    const field = fieldsOf[act.kind]!;
    const id = act.about!.slice('listing:'.length);
    const map = (maps[field] ??= { ...stored[field] });
    const key = personKeyOf(app, zone, act);
    const others = (map[key] ?? []).filter((home) => (typeof home === 'string' ? home : home.id) !== id);
    map[key] = act.done ? [...others, act.kind === 'see' ? { id, at: act.at } : id] : others;
  }
  await app.store.patch('buyer_zone', stored.id, maps, { actor: 'zone' });
}

/** Files questions on the people who asked and on the homes that they are about. */
export async function _bzQuestionsFile(app: App, zone: Zone, questions: readonly Act[]): Promise<{ contact: number; listing: number }> {
  const buyers = _bzBuyers(app, zone.entityId ?? '');
  const { _zevirPersonKey } = app.use(personKeys);
  const filed = { contact: 0, listing: 0 };
  for (const { text: asked = '', about = '', ref = '', name = '', at } of questions) {
    const question = asked.trim().slice(0, 1000);
    if (!question) continue;
    const home = app.use(listings)._bzAboutInfo(about);
    const viewerId = viewerOf(zone, ref)?.id;
    const asker =
      buyers.find(({ id }) => id === viewerId || _zevirPersonKey(id) === ref) ??
      buyers.find((buyer) => buyer.name.toLowerCase() === name.trim().toLowerCase());
    if (asker) {
      const heading = `Asked on their Rudi Zadu${home?.label ? ` about ${home.label}` : ''}`;
      const note = {
        text: `${heading}: “${question}”`,
        date: at || new Date(app.now()).toISOString(),
        system: true,
        kind: 'zone_question',
      };
      const more = { about, zoneId: zone.entityId ?? '' } as object;
      if (await app.use(notes).addNoteToEntity('contact', asker.id, { ...note, ...more })) filed.contact += 1;
      else app.log('[buyer-zone] question not filed on the buyer');
    }
    try {
      if (home && (await _bzFaqUpsert(app, home.id, question, '', { ask: true }))) filed.listing += 1;
    } catch (error) {
      app.log(`[buyer-zone] question not filed on the home: ${reasonOf(error)}`);
    }
  }
  return filed;
}

/** Starts an answer by text: says which of several waiting questions it is for. */
export const _bzQCode = (at: string): string => createHash('sha256').update(at).digest('hex').slice(0, 4).toUpperCase();
/** The number on which the agent is told of questions: their own contact's, else that of the settings. */
async function _bzQTextPhone(app: App, config: Config): Promise<string> {
  const me = await app.use(listings)._bzMe(config);
  return firstText(me ?? {}, 'mobile', 'phone') || text(config.userPhone);
}
export const _imsgNotifyHead = (title: string): string => `zovira · ${title}\n`;
const oneLine = (given: string, most: number): string => given.replaceAll(/\s+/g, ' ').trim().slice(0, most);

/** Texts the agent each new question once, through the Messages app of their Mac; gives how many went. */
export async function _bzQuestionText(app: App, config: Config, zone: Zone, questions: readonly Act[]): Promise<number> {
  const texts = app.use(systemPrograms).platform === 'darwin' ? app.use(messages) : undefined;
  const phone = texts ? await _bzQTextPhone(app, config) : '';
  if (!texts || !phone) return 0;
  const record = app.store.get('buyer_zone', zone.entityId ?? '');
  const title = text(record?.name) || firstText(zone, 'entityName', 'title') || 'a Rudi Zadu';
  const console_ = await app
    .use(rooms)
    ._agentConsoleEnsure()
    .catch(() => '');
  const known = new Set(zone.qTexts?.map(({ at }) => at));
  const sent: QuestionText[] = [];
  for (const { at, name = '', text: asked = '', about = '' } of questions) {
    if (!at || known.has(at)) continue;
    const code = _bzQCode(at);
    const home = app.use(listings)._bzAboutInfo(about);
    const lines = [
      `${_imsgNotifyHead(title)}${oneLine(name, 60) || 'A buyer'} asked: ${oneLine(asked, 400)}`,
      ...(home?.label ? [`About: ${home.label.slice(0, 120)}`] : []),
      '',
      `Reply to this text to answer. Start with #${code} if more than one is waiting.`,
      ...(console_ ? [`Or answer here: ${console_}#q=${encodeURIComponent(`${zone.roomToken}|${at}`)}`] : []),
    ];
    if (await texts._imsgSendText(phone, lines.join('\n'), text(config.chatNotifyService) || 'auto'))
      sent.push({ at, code, sentAt: new Date(app.now()).toISOString() });
    else app.log('[buyer-zone] question alert not sent (Messages)');
  }
  if (!sent.length) return 0;
  const qTextRowid = Number(zone.qTextRowid) > 0 ? zone.qTextRowid : await _smsMaxRowid(texts);
  const stored = app.store.get('prospect_room', zone.id)?.qTexts ?? [];
  await app.store.patch('prospect_room', zone.id, { qTexts: [...stored, ...sent].slice(-BZ_QTEXT_MAX), qTextRowid }, { actor: 'system' });
  app.log(`[buyer-zone] ${sent.length} question alert(s) texted to the agent`);
  return sent.length;
}

async function _smsMaxRowid(texts: Messages): Promise<number> {
  const [last] = (await texts._smsSql<{ last: number }>('SELECT max(ROWID) AS last FROM message').catch(() => null)) ?? [];
  return Number(last?.last) || 0;
}

/** How long after its alert a text without a code still answers the one question that waits. */
const plainReplyMs = 3_600_000;

/** Publishes the answers that the agent texted back; gives their number. */
export async function readReplies(app: App): Promise<number> {
  const texts = app.use(systemPrograms).platform === 'darwin' ? app.use(messages) : undefined;
  if (!texts) return 0;
  const alerted = (await app.store.find('prospect_room', { entityType: 'buyer_zone' })).filter(({ qTexts }) => qTexts?.length);
  const waiting = alerted.flatMap((room) => {
    const answered = new Set(room.content?.qa?.flatMap(({ at, a }) => (at && a ? at : [])));
    return room.qTexts!.flatMap((alert) => (alert.reply || answered.has(alert.at) ? [] : { room, alert }));
  });
  const phone = waiting.length ? await _bzQTextPhone(app, app.loadConfig()) : '';
  const thread = phone ? await texts._smsThread(phone, 40) : undefined;
  if (!thread?.ok) return 0;
  const used = new Set(alerted.flatMap(({ qTexts = [] }) => qTexts.flatMap(({ reply }) => reply ?? [])));
  const notice = _imsgNotifyHead('').trim();
  const rows = thread.rows.filter(({ id, text: said = '' }) => said.trim() && !said.startsWith(notice) && !used.has(id));
  const openAt = (at: string): number =>
    waiting.filter(({ alert }) => alert.sentAt < at).length +
    alerted.flatMap(({ qTexts = [] }) => qTexts).filter(({ sentAt, repliedAt = '' }) => sentAt < at && repliedAt > at).length;
  let count = 0;
  for (const { room, alert } of waiting) {
    const later = rows.filter(({ id, at }) => at > alert.sentAt && !used.has(id));
    const coded = later.find(({ text: said = '' }) => said.trim().toUpperCase().startsWith(`#${alert.code}`));
    // The agent may write other things to themselves: without a code it must be soon, and clear which question is meant.
    const isPlain = ({ at, text: said = '' }: { at: string; text?: string }): boolean =>
      !said.trim().startsWith('#') && Date.parse(at) - Date.parse(alert.sentAt) < plainReplyMs && openAt(at) === 1;
    const reply = coded ?? later.find(isPlain);
    const answer = reply?.text?.trim().replace(/^#\w{4}[\s:,.-]*/, '');
    if (!reply || !answer) continue;
    // Marked first: a text answers once, whatever happens then.
    used.add(reply.id);
    const qTexts = app.store
      .get('prospect_room', room.id)
      ?.qTexts?.map((one) => (one.at === alert.at ? { ...one, reply: reply.id, repliedAt: reply.at } : one));
    await app.store.patch('prospect_room', room.id, { qTexts }, { actor: 'system' });
    const published = await app.api(answerQuestion, { id: room.id, at: alert.at, a: answer });
    if (published.ok) count += 1;
    else app.log(`[buyer-zone] an answer by text was not published: ${published.error}`);
  }
  return count;
}

/** An answer that was given on the page, taken back there or changed goes onto the home that it is about. */
export async function followAnswers(app: App, zone: Zone, before: Zone | undefined): Promise<void> {
  const byQuestion = (qa: readonly QaEntry[] = []): Map<string, QaEntry> =>
    new Map(qa.flatMap((entry) => (entry.at ? [[entry.at, entry]] : [])));
  const [now, then] = [byQuestion(zone.content?.qa), byQuestion(before?.content?.qa)];
  for (const at of new Set([...now.keys(), ...then.keys()])) {
    const [next, last] = [now.get(at), then.get(at)];
    if ((next?.a ?? '') === (last?.a ?? '')) continue;
    const asked = zone.activity?.find((act) => act.kind === 'question' && act.at === at);
    const [, listingId] = /^listing:(.+)$/.exec(asked?.about ?? '') ?? [];
    if (listingId) await _bzFaqUpsert(app, listingId, next?.q ?? last?.q ?? asked?.text ?? '', next?.a ?? '');
  }
}

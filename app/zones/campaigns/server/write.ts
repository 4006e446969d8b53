// Writes the five mails of each person from what stands on the zone, and from the seller's notes where the owner reads them first.
import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { ai } from '#ai/models/server/door.ts';
import type { AiCall } from '#ai/models/shared/call.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { firstNameOf, greetedAs } from '#book/contacts/shared/called-name.ts';
import { briefIdOf } from '#day/briefs/shared/account-brief.ts';
import { cameBack } from '#outreach/sequences/server/door.ts';
import { zoneMaterial } from '#zones/hub/server/door.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import { isShownTo } from '#zones/hub/shared/blocks.ts';
import { headingIn } from '#zones/hub/shared/quote-fields.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { Campaign, LensKey, Pair, Step, StepKey, Track } from '../shared/campaign.ts';
import { pickExamples, plainLead, type ZoneItem } from '../shared/items.ts';
import { LENSES, STEPS } from '../shared/plan.ts';
import { band, behaviour, type Reading } from '../shared/reading.ts';
import { mail, type MailContent } from './look.ts';
import { deal, highlightRows, keyOf, pairsPrompt, parsePairs, promptFor, sourceOf, tidy, type Asked } from './words.ts';
import { accountOf, people, sectionsFor, type Person, type World } from './world.ts';

/** What the model wrote for a series, kept so that the same question is asked once. Changed in place. */
export type Texts = Pick<Campaign, 'id' | 'mode' | 'productName' | 'industry' | 'sums' | 'sumKeys' | 'fit' | 'needs' | 'pairs'>;
const textFields = ['sums', 'sumKeys', 'fit', 'needs', 'pairs'] as const;

export function textsOf({ id, mode, productName, industry, sums, sumKeys, fit, needs, pairs }: Campaign): Texts {
  const written = { sums, fit, ...(sumKeys && { sumKeys }), ...(needs && { needs }), ...(pairs && { pairs }) };
  return { id, mode, productName, industry, ...structuredClone(written) };
}
export function keepTexts(campaign: Campaign, texts: Texts): void {
  for (const field of textFields) Object.assign(campaign, { [field]: texts[field] });
}

const most = { summary: 240, sections: 24, section: 1500 };
const leastNotes = 80;

/** The model's answer; an empty text when there is none. A failed call is logged. */
async function askAi(app: App, what: string, zone: Zone, call: AiCall): Promise<string> {
  if (!app.use(ai)._aiReady()) return '';
  const said = await app.use(ai)._aiGen({
    task: 'draft',
    toOthers: true,
    feature: 'zone series',
    entityType: zone.entityType || 'company',
    entityId: zone.entityId ?? '',
    ...call,
  });
  if (said.ok) return said.text;
  app.log(`[campaign] ${what}: ${said.error}`);
  return '';
}

const plainSummary = ({ source }: ZoneItem): string => plainLead(source, most.summary);

/** A summary of each section that everybody may read. What the model summarised is asked again only once the section has changed. */
export async function summarise(app: App, texts: Texts, zone: Zone): Promise<void> {
  const sections = sectionsFor(zone).filter(({ source }) => source.trim());
  const isKnown = ({ key, source }: ZoneItem): boolean => texts.sumKeys?.[key] === keyOf(source) && texts.sums[key] !== undefined;
  const long = sections.filter(({ source }) => source.length > most.summary);
  const fresh = long.filter((item) => !isKnown(item)).slice(0, most.sections);
  const system =
    'You summarise sections of a page for a business buyer, each in one factual sentence of at most 35 words, with nothing that its text does not say.';
  const prompt = [
    'Answer with JSON alone: an object that gives each key its summary.',
    ...fresh.map(({ key, title, source }) => `\n[${key}] ${title}\n${source.slice(0, most.section)}`),
  ].join('\n');
  const said = fresh.length
    ? await askAi(app, 'sums', zone, { task: 'summarize', kind: 'json', maxTokens: 80 * fresh.length, system, prompt })
    : '';
  const told = answerObject(said) ?? {};
  const written = new Map<string, string>();
  for (const item of long) {
    const summary = isKnown(item) ? texts.sums[item.key] : told[item.key];
    if (typeof summary === 'string' && summary.trim()) written.set(item.key, summary.trim().slice(0, most.summary * 1.5));
  }
  texts.sums = Object.fromEntries(sections.map((item) => [item.key, written.get(item.key) ?? plainSummary(item)]));
  texts.sumKeys = Object.fromEntries(long.flatMap(({ key, source }) => (written.has(key) ? [[key, keyOf(source)]] : [])));
}

const pageText = ({ sums }: Texts): string => Object.values(sums).join(' ');
const readerOf = (lens: LensKey): string => `a ${LENSES[lens].label.toLowerCase()} reader`;

/** Why the product fits one kind of reader, written once for all of that kind. */
export async function fitFor(app: App, texts: Texts, { productInfo }: World, zone: Zone, lens: LensKey): Promise<string> {
  const { productName, industry } = texts;
  const key = `${lens}|${keyOf(`v2|${productName}|${industry}`)}`;
  const known = texts.fit[key];
  if (known) return known;
  if (!productName || !app.use(ai)._aiReady()) return '';
  const prompt = [
    `Write two or three sentences (at most 70 words) to ${readerOf(lens)}${phrase(' at a ', industry, ' business')} on why ${productName} is relevant to them. Frame it around ${LENSES[lens].frame}.`,
    'Use only the facts below. No invented numbers or customer names, no promised results (more sales, higher productivity) the facts do not state, no filler words (seamless, robust, powerful, ultimately), no greeting, no sign-off, no exclamation marks. Write as "I" / "we", the seller.',
    '',
    `PRODUCT: ${productName}`,
    ...(productInfo ? [`ABOUT IT: ${productInfo.slice(0, 1500)}`] : []),
    `ON THE PAGE: ${pageText(texts).slice(0, 1500)}`,
  ].join('\n');
  const system = 'You write short, specific, factual sales copy for business buyers.';
  const said = tidy(await askAi(app, 'fit', zone, { system, prompt, maxTokens: 220 }), 600);
  // A model that was out of reach is asked again with the next writing.
  if (said) texts.fit[key] = said;
  return said;
}

/** What only the notes hold; empty unless the owner reads each mail before it goes. */
async function notesFor({ store, use }: App, { mode, productName }: Texts, zone: Zone): Promise<string> {
  const companyId = accountOf(zone);
  if (mode !== 'approve' || !productName || !companyId) return '';
  const calls = await use(zoneMaterial)._roomEntityCalls('company', companyId);
  const source = sourceOf({ brief: store.get('account_brief', briefIdOf(companyId)), calls });
  return source.length < leastNotes ? '' : source;
}

function asked(
  { productName }: Texts,
  { senderCompany, theirCompany, productInfo }: World,
  page: string,
  source: string,
): Omit<Asked, 'reader'> {
  return { seller: senderCompany, their: theirCompany, product: productName, productInfo, page, source };
}

export async function needsFor(app: App, texts: Texts, world: World, zone: Zone, lens: LensKey, source: string): Promise<string> {
  if (!source) return '';
  const key = keyOf(`${source}|${texts.productName}`);
  if (texts.needs?.key !== key) texts.needs = { key, by: {} };
  const known = texts.needs.by[lens];
  if (known !== undefined) return known;
  const said = await askAi(app, 'needs', zone, promptFor({ ...asked(texts, world, pageText(texts), source), reader: readerOf(lens) }));
  return said ? (texts.needs.by[lens] = tidy(said)) : '';
}

/** The banner was written for this customer and stands on their page, so it comes before anything from the notes. */
export async function pairsFor(
  app: App,
  texts: Texts,
  world: World,
  zone: Zone,
  source: string,
): Promise<{ rows: Pair[]; notes: boolean }> {
  const highlights = highlightRows(zone.highlights);
  if (highlights.length || !source) return { rows: highlights, notes: false };
  const key = keyOf(`${source}|${texts.productName}|${keyOf(JSON.stringify(highlights))}`);
  if (texts.pairs?.key !== key) {
    const said = await askAi(app, 'pairs', zone, pairsPrompt({ ...asked(texts, world, pageText(texts), source), reader: '', highlights }));
    if (!said) return { rows: [], notes: false };
    texts.pairs = { key, rows: parsePairs(said), at: new Date(app.now()).toISOString() };
  }
  const { rows } = texts.pairs;
  return { rows, notes: rows.length > 0 };
}

export type Letter = Pick<Step, 'subject' | 'html' | 'text' | 'skip'>;
export type Letters = Record<StepKey, Letter>;

/** A label within a sentence; IT and SaaS keep their capitals. */
const inSentence = (label: string): string => label.replace(/(?<!\p{L})\p{Lu}\p{Ll}+(?!\p{L})/gu, (word) => word.toLowerCase());

/** Sections that are no thing to read. */
const notShown = new Set(['contacts', 'updates', 'form', 'schedule', 'emails']);

/** Why a person is passed over for a step; empty when it goes out. */
export function skipFor(key: StepKey, sections: readonly ZoneItem[], reading: Reading): string {
  const shown = sections.filter(({ kind }) => !notShown.has(kind));
  if (key === 'ready' && !shown.length) return 'There is nothing on the zone to show yet';
  if (key === 'examples' && !sections.some(({ rows }) => rows?.length)) return 'There are no customer examples on the zone';
  if (key === 'unseen' && !shown.some((item) => band(item, reading) === 'none')) return 'They have read everything on the zone';
  if (key === 'pricing' && !sections.some(({ kind }) => kind === 'pricing')) return 'There is no pricing on the zone';
  if (key === 'pricing' && reading.quoted) return 'They have asked for a price already';
  return '';
}

type Plan = Omit<MailContent, 'preheader'> & { subject: string; label: string; about?: ZoneItem | undefined };

/** What was written for one person, and what they see and did on the zone. */
interface Matter {
  fit: string;
  needs: string;
  sections: ZoneItem[];
  reading: Reading;
  linkTo(item?: ZoneItem): string;
}

function plansFor(app: App, texts: Texts, world: World, { content = {} }: Zone, person: Person, matter: Matter): Record<StepKey, Plan> {
  const { fit, needs, sections, reading, linkTo } = matter;
  const { senderCompany, theirCompany, industryOf } = world;
  const shown = sections.filter(({ kind }) => !notShown.has(kind));
  const contact = app.store.get('contact', content.viewers?.[person.ref]?.id ?? '');
  const first = contact ? greetedAs(contact) : firstNameOf(person.name);
  const [product, their] = [texts.productName || 'this', theirCompany || 'you'];
  const tilesOf = (list: readonly ZoneItem[], count: number): NonNullable<MailContent['tiles']> =>
    list.slice(0, count).map((item) => ({
      title: item.title,
      text: texts.sums[item.key] || plainSummary(item),
      tag: item.tab === item.title ? '' : item.tab,
      url: linkTo(item),
    }));
  const ofKinds = (...kinds: string[]): ZoneItem[] => shown.filter(({ kind }) => kinds.includes(kind));
  const greeted = (...words: string[]): string => [first ? `Hi ${first},` : 'Hello,', ...words.filter(Boolean)].join('\n\n');
  const unseen = shown.filter((item) => band(item, reading) === 'none');
  const main = ofKinds('overview', 'about', 'component', 'section');
  const pricing = content.blocks?.find((block) => block.kind === 'pricing' && isShownTo(block, content.viewers?.[person.ref]?.id));
  const questions = pricing?.quoteLocked ? [] : (pricing?.quoteFields ?? []).filter((field) => headingIn(field) === undefined);
  const examples = pickExamples(
    sections.flatMap((item) => item.rows ?? []),
    texts.industry,
    industryOf,
    3,
  );

  return {
    fit: {
      subject: texts.productName ? `${texts.productName} for ${their}` : `A page for ${their}`,
      eyebrow: `For ${their}`,
      headline: texts.productName ? `Why ${texts.productName} fits` : 'Everything in one place',
      intro: greeted(
        fit ||
          `I have put everything${phrase(' about ', texts.productName)} for ${their} on one page. It stays current, and you can ask there.`,
      ),
      tiles: tilesOf(main.length ? main : shown, 3),
      label: 'Open your zone',
    },
    ready: {
      subject: `What is ready for ${their}`,
      eyebrow: 'On your zone',
      headline: 'What is there to read',
      intro: greeted(needs || 'Here is what stands on your page, so that you can go straight to what matters to you.'),
      tiles: tilesOf([...shown.filter((item) => !main.slice(0, 3).includes(item)), ...main], 5),
      label: 'Open your zone',
    },
    examples: {
      subject: `Who else uses ${texts.productName || senderCompany || 'it'}`,
      eyebrow: 'Customer examples',
      headline: 'How others did it',
      intro: greeted(`Others${phrase(' in ', inSentence(texts.industry))} were where you are now. This is what they did.`),
      examples: examples.map(({ label = '', headline = '', blurb = '', industry, url: address = '' }) => ({
        label,
        headline,
        blurb,
        industry,
        url: address,
      })),
      label: 'See the examples',
      about: sections.find(({ rows: own }) => own?.length),
    },
    unseen: {
      subject: `A few things worth a look, ${first || their}`,
      eyebrow: 'On your zone',
      headline: 'Worth a look',
      intro: greeted(`These parts of your page may answer what you or your colleagues still ask about ${product}.`),
      tiles: tilesOf(unseen, 4),
      label: 'Go to your zone',
    },
    pricing: {
      subject: `Pricing for ${their}`,
      eyebrow: 'Pricing',
      headline: 'What it would cost you',
      intro: greeted(
        `The pricing is on your page.${questions.length ? ' Tell us a few numbers there, and we answer with a price for your case.' : ''}`,
      ),
      tiles: tilesOf(ofKinds('pricing'), 1),
      fields: questions.slice(0, 8),
      label: 'See the pricing',
      about: ofKinds('pricing')[0],
    },
  };
}

/** All mails of one person, as they would be written now. */
export async function lettersFor(app: App, texts: Texts, world: World, zone: Zone, person: Person): Promise<Letters> {
  const source = await notesFor(app, texts, zone);
  const fit = await fitFor(app, texts, world, zone, person.lens);
  const needs = await needsFor(app, texts, world, zone, person.lens, source);
  const { rows } = await pairsFor(app, texts, world, zone, source);

  const { content = {}, url = '' } = zone;
  const { senderName, senderCompany, theirCompany } = world;
  const [sections, reading] = [sectionsFor(zone, person.ref), behaviour(zone, person.ref, person.name)];
  const skips = Object.fromEntries(STEPS.map(({ key }) => [key, skipFor(key, sections, reading)])) as Record<StepKey, string>;
  const dealt = deal(
    rows,
    STEPS.filter(({ key }) => !skips[key]).map(({ key }) => key),
  );
  const zoneUrl = personalLink(url, person.ref);
  const linkTo = (item?: ZoneItem): string => zoneUrl + phrase('#section=', item && encodeURIComponent(item.key));
  const plans = plansFor(app, texts, world, zone, person, { fit, needs, sections, reading, linkTo });
  const written = STEPS.map(({ key }): [StepKey, Letter] => {
    const { subject, label, about, ...plan } = plans[key];
    const pairs = dealt[key] ?? [];
    const drawn = mail({
      ...plan,
      accent: content.accent ?? '',
      logoUrl: content.logoMine ?? '',
      theirLogoUrl: content.logoTheirs ?? '',
      senderName,
      senderCompany,
      theirCompany,
      preheader: plan.headline ?? '',
      ...(pairs.length && { list: { title: 'For what you want to change', rows: pairs.map(({ pain, answer }) => `${pain}: ${answer}`) } }),
      button: { label, url: linkTo(about) },
      closing: 'Questions? Just reply to this mail, or ask on the page.',
      zoneUrl,
    });
    return [key, { subject: subject.slice(0, 200), ...drawn, skip: skips[key] }];
  });
  return Object.fromEntries(written) as Letters;
}

/** In what state a mail starts that is written, or brought back to be read again. */
export function startStatus({ mode }: Pick<Campaign, 'mode'>, { joined }: Pick<Track, 'joined'>): 'queued' | 'review' {
  return mode === 'auto' && !joined ? 'queued' : 'review';
}

/** Takes a mail back from the cloud; the cancellation is carried out by `flushCancel`. */
export function recall(campaign: Campaign, step: Step): void {
  if ((step.status !== 'handed' && !step.handing) || !step.cloudId) return;
  if (!campaign._cancel.includes(step.cloudId)) campaign._cancel.push(step.cloudId);
  for (const field of ['handing', 'cloudSendAt', 'handedAt'] as const) delete step[field];
}

/** A mail that the cloud holds goes back to what it was before it was handed over. One that nobody read waits for the owner who reads them now. */
export function takeBack(campaign: Campaign, track: Track, step: Step): void {
  recall(campaign, step);
  if (step.status !== 'handed') return;
  const start = startStatus(campaign, track);
  step.status = start === 'review' && step.approvedAt ? 'approved' : start;
}

/**
 * The track of a person who is on the series, or was. Who left the zone and came back has another reference there; what
 * they were sent stays sent.
 */
export function trackOf({ tracks }: Campaign, { ref, email }: Person): Track | undefined {
  if (Object.hasOwn(tracks, ref)) return tracks[ref];
  const known = Object.values(tracks).find((track) => track.email === email);
  if (!known) return undefined;
  delete tracks[known.ref];
  return (tracks[ref] = { ...known, ref, steps: known.steps.filter(({ status }) => status === 'sent') });
}

/** Names and addresses are those of the page now. Who gets another address gets the rest there: what the cloud holds for them, and what stopped when their mail came back. */
export function followReaders(campaign: Campaign, zone: Zone): void {
  for (const { ref, name, role, email } of people(zone)) {
    const track = Object.hasOwn(campaign.tracks, ref) ? campaign.tracks[ref] : undefined;
    if (!track) continue;
    if (track.email !== email) {
      for (const step of track.steps) takeBack(campaign, track, step);
      if (track.stopReason === cameBack) Object.assign(track, { status: 'active', stopReason: '' });
    }
    Object.assign(track, { name, role, email });
  }
}

export function stopTrack(campaign: Campaign, track: Track, why: string, at = ''): void {
  Object.assign(track, { status: 'stopped', stopReason: why, ...(at && { stoppedAt: at }) });
  for (const step of track.steps) takeBack(campaign, track, step);
}

/** Gives the mails new words, apart from those that went or that the owner wrote. What was approved with other words is read again. */
export function takeLetters(campaign: Campaign, track: Track, letters: Letters): void {
  const start = startStatus(campaign, track);
  for (const { key, name } of STEPS) {
    const [letter, step] = [letters[key], track.steps.find((one) => one.key === key)];
    if (!step) {
      track.steps.push({ key, name, ...letter, status: start });
      continue;
    }
    if (step.status === 'sent' || step.claim) continue;
    const isChanged = !step.edited && (step.subject !== letter.subject || step.text !== letter.text || step.html !== letter.html);
    if (isChanged) recall(campaign, step);
    if (!step.edited) Object.assign(step, letter);
    if (!['review', 'queued'].includes(step.status) && !(isChanged && ['approved', 'handed'].includes(step.status))) continue;
    step.status = start;
    delete step.approvedAt;
  }
}

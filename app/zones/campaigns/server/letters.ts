// The five mails of each person, written from what stands on the zone.
import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { firstNameOf, greetedAs } from '#book/contacts/shared/called-name.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import { isShownTo } from '#zones/hub/shared/blocks.ts';
import { headingIn } from '#zones/hub/shared/quote-fields.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { Step, StepKey } from '../shared/campaign.ts';
import { pickExamples, type ZoneItem } from '../shared/items.ts';
import { STEPS } from '../shared/plan.ts';
import { band, behaviour, type Reading } from '../shared/reading.ts';
import { mail, type MailContent } from './look.ts';
import { fitFor, needsFor, notesFor, pairsFor, plainSummary, type Texts } from './texts.ts';
import { deal } from './words.ts';
import { sectionsFor, type Person, type World } from './world.ts';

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
      closing: 'Questions? Just reply to this email, or ask on the page.',
      zoneUrl,
    });
    return [key, { subject: subject.slice(0, 200), ...drawn, skip: skips[key] }];
  });
  return Object.fromEntries(written) as Letters;
}

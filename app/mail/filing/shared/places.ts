import type { Config } from '#core/shared/config.ts';
import { firstText } from '#book/records/shared/first-text.ts';

// A place is a company of the user's own life: a shop, a clinic, a school.

export interface PlaceKind {
  key: string;
  label: string;
  icon: string;
  /** What the page of such a place shows. */
  sections: string[];
  hidden?: boolean;
  builtin: boolean;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The user's own kinds of places, and changes to the built-in ones. */
    placeKinds: Partial<Omit<PlaceKind, 'builtin'>>[];
  }
}

const everySection = ['bills', 'orders', 'appointments'];
const builtIn: [key: string, label: string, icon: string, sections: string[]][] = [
  ['shop', 'Shop', 'store', ['orders', 'bills']],
  ['provider', 'Care and services', 'stethoscope', ['appointments', 'bills']],
  ['utility', 'Utility', 'zap', ['bills']],
  ['finance', 'Bank and insurance', 'landmark', ['bills']],
  ['travel', 'Travel', 'plane', ['appointments', 'orders']],
  ['venue', 'Venue', 'ticket', ['appointments', 'orders']],
  ['dining', 'Dining', 'utensils', ['appointments', 'orders']],
  ['school', 'School', 'school', ['appointments', 'bills']],
  ['other', 'Other', 'building', everySection],
];

/** The built-in kinds in their order, as the user changed them, then the user's own. */
export function _placeKinds({ placeKinds = [] }: Config): PlaceKind[] {
  const kinds = new Map<string, PlaceKind>(
    builtIn.map(([key, label, icon, sections]) => [key, { key, label, icon, sections: [...sections], builtin: true }]),
  );
  for (const given of placeKinds) {
    const key = firstText(given, 'key')
      .toLowerCase()
      .replace(/[^a-z0-9_]/g, '')
      .slice(0, 24);
    if (!key) continue;
    const known = kinds.get(key);
    kinds.set(key, {
      key,
      label: firstText(given, 'label').slice(0, 40) || known?.label || key,
      icon: firstText(given, 'icon').slice(0, 24) || known?.icon || 'building',
      sections: Array.isArray(given.sections) ? given.sections.slice(0, 12).map(String) : (known?.sections ?? [...everySection]),
      ...(known && (given.hidden || known.hidden) && { hidden: true }),
      builtin: known?.builtin ?? false,
    });
  }
  return [...kinds.values()];
}

/** What was found in a place's mail. */
export interface MailCounts {
  orders?: number;
  bills?: number;
  appts?: number;
}
export interface PlaceGuess {
  kind: string;
  confidence: 'high' | 'medium' | 'low';
  /** Shown to the user. */
  why: string;
}

/** Words of a site or name, and the mail that would bear them out. A domain runs its words together, so only short ones must stand alone. */
const hints: [kind: string, words: RegExp, agreeing: (keyof MailCounts)[]][] = [
  [
    'provider',
    /clinic|dental|dentist|medical|health|hospital(?!ity)|pharmac|pediatric|veterinar|therap|salon|barber|klinik|arzt|praxis|apothe|friseur|praktijk|tandarts|kapper/i,
    ['appts', 'bills'],
  ],
  ['utility', /electric|energ(?:y|ie)|utilit|broadband|wireless|tele[ck]om|stadtwerke|\b(?:water|gas|power)\b/i, ['bills']],
  ['finance', /bank|banque|credit|insur|mortgage|financ|invest|sparkasse|versicherung|verzeker|assurance|\bloans?\b/i, ['bills']],
  ['travel', /airline|airways|h[oô]tel|resort|travel|cruise|railway|reise|voyage|\bbahn\b/i, ['appts']],
  ['school', /school|schule|gymnasium|kindergarten|[ée]cole|academy|college|universit|daycare|\.edu\b/i, ['appts']],
  ['dining', /restaurant|bistro|pizza|grill|bakery|bäckerei|boulangerie|gasthaus|coffee|sushi|\b(?:caf[eé]|diner)(?![a-z])/i, ['appts']],
  ['venue', /theat(?:er|re)|cinema|museum|stadium|ticket|fitness|\b(?:gym|arena|club)\b/i, ['appts']],
  ['shop', /shop|store|outlet|boutique|market(?!ing)|markt|magasin|\bmart\b/i, ['orders']],
];

export function _inferPlaceKind(company: object, counts: MailCounts = {}): PlaceGuess {
  const probe = `${firstText(company, 'companyUrl', 'url', 'website').toLowerCase()} ${firstText(company, 'companyName', 'name')}`;
  const [kind, , agreeing] = hints.find(([, words]) => words.test(probe)) ?? [];
  if (kind && agreeing?.some((what) => counts[what])) return { kind, confidence: 'high', why: 'name and mail agree' };
  if (kind) return { kind, confidence: 'medium', why: 'name looks like it' };
  const { orders = 0, bills = 0, appts = 0 } = counts;
  if (orders >= 2) return { kind: 'shop', confidence: 'high', why: `${orders} orders` };
  if (appts && bills) return { kind: 'provider', confidence: 'medium', why: 'appointments and bills' };
  if (orders) return { kind: 'shop', confidence: 'medium', why: '1 order' };
  if (bills >= 2) return { kind: 'utility', confidence: 'low', why: `${bills} bills` };
  return appts
    ? { kind: 'venue', confidence: 'low', why: 'has an appointment' }
    : { kind: 'other', confidence: 'low', why: 'not enough signal yet' };
}

/** A place's mark as a data address, from the pictures that came with a mail. None is fetched: its sender would learn of it. */
export function _placeLogoFromMail({
  inlineImgs = [],
  attachments = [],
}: {
  inlineImgs?: object[];
  attachments?: object[];
}): string | undefined {
  const pictures = [...inlineImgs, ...attachments.filter((file) => firstText(file, 'cid'))]
    .map((file) => ({
      mime: firstText(file, 'mime'),
      content: firstText(file, 'b64', 'data'),
      label: firstText(file, 'name', 'filename', 'cid'),
    }))
    .filter(({ mime, content, label }) => {
      const bytes = Math.floor(content.length * 0.75);
      return (
        /^image\/[\w.+-]+$/.test(mime) &&
        bytes >= 700 &&
        bytes <= 240_000 &&
        !/tracking|pixel|spacer|clear|1x1|beacon|open\.gif/i.test(label)
      );
    });
  const mark = pictures.find(({ label }) => /logo|brand|header|wordmark/i.test(label)) ?? pictures[0];
  return mark && `data:${mark.mime};base64,${mark.content}`;
}

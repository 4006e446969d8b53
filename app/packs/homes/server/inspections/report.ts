// What the text of an inspection report says.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { ai } from '#ai/models/server/door.ts';
import { text } from '#book/records/shared/first-text.ts';
import { _addrKey } from '#book/records/shared/address-key.ts';
import { dayWithin } from '#book/records/shared/read-day.ts';
import { _siteNorm, SITE_UNIT } from '../../shared/address-key.ts';
import type { Finding, InspectedHome } from '../../shared/inspection.ts';

export interface ReportFacts {
  inspector: string;
  company: string;
  date: string;
  address: string;
  /** How many parts of the house were looked at; none where no part was rated in words that are known. */
  sections: number;
  items: Finding[];
}

type Rating = 'ACC' | 'MAR' | 'NI' | 'NP' | 'DEF';
const INSP_RATING_LABEL: Record<Rating, string> = {
  ACC: 'Acceptable',
  MAR: 'Marginal',
  NI: 'Not inspected',
  NP: 'Not present',
  DEF: 'Defective',
};
const INSP_RATING_WORD: ReadonlyMap<string, Rating> = new Map([
  ...(Object.entries(INSP_RATING_LABEL) as [Rating, string][]).flatMap(([code, label]): [string, Rating][] => [
    [label.toLowerCase(), code],
    [code.toLowerCase(), code],
  ]),
  ['satisfactory', 'ACC'],
  ['serviceable', 'ACC'],
  ['monitor', 'MAR'],
  ['repair', 'DEF'],
  ['repair or replace', 'DEF'],
  ['safety hazard', 'DEF'],
]);
/** The form's own labels, which come back on every page. */
const INSP_FORM_LINE = new RegExp(
  rawLines`
    ^(?:
      type|material|location|condition|comments?|observations?|recommendations?|description|style|age|capacity|brand|fuel|
      method of inspection
    )\s*:?
  `,
  'i',
);
const part = rawLines`
  (?:
    roof(?:ing)?|exterior|grounds?|site|structure|foundation|basement|crawl ?space|attic|insulation|ventilation|electrical|
    plumbing|water heater|heating|cooling|hvac|air conditioning|fireplace|chimney|kitchen|appliances?|laundry|bath(?:room)?s?|
    bedrooms?|living room|dining room|interior|doors?|windows?|garage|carport|deck|porch|balcony|stairs?|pool|spa|well|septic|gas|
    lots? and grounds
  )
`;
const parts = new RegExp(
  String.raw`^(?:(?:master|primary|main|half|full|guest|hall|upstairs|downstairs) )?${part}(?:[ ,&/]+[a-z &/,]+)?(?: #?\d{1,2})?$`,
  'i',
);
const ofHeading = new RegExp(
  rawLines`
    ^(?:
      and|of|the|or|${part}|coverings?|systems?|components?|panels?|vents?|surfaces?|walls?|ceilings?|floors?|siding|drainage|
      fixtures|equipment|general|room
    )$
  `,
  'i',
);
/** "Roof covering" is a heading; "Windows stick" and "Roof is near its end" are what somebody found. */
const isPrinted = (line: string): boolean => {
  const [, ...others] = line.replace(new RegExp(`^${part}`, 'i'), 'Part').split(/[^\p{L}]+/u);
  return others.every((word) => !word || /^\p{Lu}/u.test(word) || ofHeading.test(word));
};

/** Whether a line names a part of the house under which findings stand. */
export function _inspIsHeading(line: string): boolean {
  const bare = headingOf(line);
  return bare.length <= 48 && parts.test(bare) && isPrinted(bare);
}
/** Without its number, as in "3.1 Roofing:". */
const headingOf = (line: string): string =>
  line
    .trim()
    .replace(/^\d{1,2}(?:\.\d{1,2})*[.)]?\s+/, '')
    .replace(/\s*:$/, '');

export function _inspNorm(given: string): string {
  return given
    .replaceAll('\r', '')
    .replaceAll(/[þ☑☒✔✓]/gu, '[x]')
    .replaceAll(/\s?\u0308|[¨☐□❑]/gu, '[ ]')
    .replaceAll(/[^\S\n]+$/gm, '');
}

const furniture: readonly RegExp[] = [
  /^page \d+ of \d+$/i,
  /independently owned/i,
  /^©/,
  /^(?:inspection date|inspector phone|email) *:/i,
  /^\(\d{3}\) *\d{3}-\d{4}$/,
  /^\d{1,2}\/\d{1,2}\/\d{4}$/,
];

/** Leaves out what is printed on every page. */
export function _inspStrip(lines: readonly string[]): string[] {
  const seen = new Map<string, number>();
  for (const line of lines.map((one) => one.trim()).filter(Boolean)) seen.set(line, (seen.get(line) ?? 0) + 1);
  return lines.filter((given) => {
    const line = given.trim();
    if (!line) return true;
    if (furniture.some((pattern) => pattern.test(line))) return false;
    return (seen.get(line) ?? 0) < 4 || INSP_FORM_LINE.test(line) || _inspIsHeading(line) || INSP_RATING_WORD.has(line.toLowerCase());
  });
}

const isDefinition = (line: string): boolean =>
  /^the item\/system (?:was|does|failed)\b/i.test(line) || /^(?:ACC|MAR|NI|NP|DEF) *\(/.test(line);
const isTitle = (line: string): boolean => /^[A-Z][A-Za-z /&-]{2,40}$/.test(line);
const severityOf = (rating: Rating): string => (rating === 'DEF' ? 'major' : rating === 'MAR' ? 'review' : 'note');

/** Ratings that only count beside a box. */
const ticked: ReadonlyMap<string, Rating> = new Map([
  ...INSP_RATING_WORD,
  ['good', 'ACC'],
  ['fair', 'MAR'],
  ['poor', 'DEF'],
  ['unsatisfactory', 'DEF'],
  ['deficient', 'DEF'],
]);
const worst: readonly Rating[] = ['DEF', 'MAR', 'ACC', 'NI', 'NP'];
const box = /\[([x ])\]\s*([^[\]]*)/gi;

/** "Gutters [ ] Good [x] Poor" as the two lines that other reports have: the part, and how it was rated. */
function withoutBoxes(line: string): string[] {
  const boxes = [...line.matchAll(box)].map(([, mark, word = '']) => ({
    isOn: mark !== ' ',
    rating: ticked.get(word.trim().toLowerCase()),
  }));
  const part = (line.split('[')[0] ?? '').replace(/\b(?:overall )?(?:condition|rating)\b\s*:?\s*$/i, '').trim();
  // Where a rating stands in front, each box belongs to the word before it.
  if (boxes.filter(({ rating }) => rating).length < 2 || ticked.has(part.toLowerCase())) return [line];
  const given = worst.find((rating) => boxes.some((one) => one.isOn && one.rating === rating));
  return [part, given ? INSP_RATING_LABEL[given] : ''].filter(Boolean);
}

/** Four boxes before each part, which say: inspected, not inspected, not present, deficient. */
const inColumns = /^((?:\[[x ]\]\s*){4})(?:[A-Z]\.\s*)?(\p{Lu}.*)$/u;
const columnsLegend = /\bI\s*=\s*Inspected\b[^]{0,80}\bD\s*=\s*Deficien/i;

/** The form that some states prescribe; nothing for a report on another. */
function readColumns(norm: string, lines: readonly string[]): Pick<ReportFacts, 'sections' | 'items'> | undefined {
  if (!columnsLegend.test(norm)) return undefined;
  const rows: { section: string; isDeficient: boolean; words: string[] }[] = [];
  let isOpen = false;
  for (const line of lines.map((one) => one.trim()).filter(Boolean)) {
    const [, boxes = '', section = ''] = inColumns.exec(line) ?? [];
    if (section) rows.push({ section, isDeficient: /\[x\]\s*$/.test(boxes), words: [] });
    isOpen = section !== '' || (isOpen && !/^[IVX]+\.\s+\p{Lu}/u.test(line) && !columnsLegend.test(line));
    if (!section && isOpen && !/^(?:types?\b|viewed from|approximate|energy source)[^:]*:/i.test(line))
      rows.at(-1)?.words.push(line.replace(/^comments?:\s*/i, ''));
  }
  const items = rows
    .filter(({ isDeficient }) => isDeficient)
    .map(({ section, words }) => ({
      section,
      rating: 'DEF',
      ratingLabel: 'Deficient',
      severity: severityOf('DEF'),
      text: words.join(' ').replaceAll(/\s+/g, ' ').trim().slice(0, 600),
    }));
  return rows.length ? { sections: rows.length, items } : undefined;
}

/** What the inspector marked as marginal or defective, in the order of the report. */
export function _inspSummaryItems(lines: readonly string[]): Finding[] {
  const items: (Finding & { words: string[] })[] = [];
  let current: (typeof items)[number] | undefined;
  let part = '';
  const open = (section: string, rating?: Rating): void => {
    current = { section, severity: 'note', words: [] };
    if (rating) rate(rating);
    items.push(current);
  };
  const rate = (rating: Rating): void => {
    if (!current) return;
    Object.assign(current, { rating, ratingLabel: INSP_RATING_LABEL[rating], severity: severityOf(rating) });
    if (part) current.section = `${current.section} — ${part}`;
    part = '';
  };
  for (const line of lines.map((one) => one.trim()).filter(Boolean)) {
    // What the ratings mean is printed in front, too.
    if (isDefinition(line)) {
      if (items.some((item) => item.rating)) break;
      current = undefined;
      continue;
    }
    const rating = INSP_RATING_WORD.get(line.toLowerCase());
    if (_inspIsHeading(line)) {
      part = '';
      open(headingOf(line));
    } else if (rating && current) {
      if (current.rating) {
        current.words = current.words.filter((word) => word !== part);
        open(text(current.section).split(' — ')[0] ?? '', rating);
      } else rate(rating);
    } else if (!rating && current) {
      const isPart = isTitle(line) && (!current.rating || (line.split(/\s+/).length <= 4 && !/[.!?]$/.test(line)));
      if (isPart) part = line;
      // "Double-tapped breakers" looks like the title of the next part, until no rating follows it.
      if (!isPart || current.rating) current.words.push(line);
    }
  }
  return items
    .filter(({ rating }) => rating === 'MAR' || rating === 'DEF')
    .map(({ words, ...item }) => ({ ...item, text: words.join(' ').replaceAll(/\s+/g, ' ').trim().slice(0, 600) }));
}

/** The findings in a few sentences, without a model. */
export function _inspSummary({ inspector, company, date, sections, items }: ReportFacts): string {
  const named = (severity: string): string =>
    items
      .filter((item) => item.severity === severity)
      .map(({ section = '' }) => section.toLowerCase())
      .join(', ');
  const [major, review] = [named('major'), named('review')];
  const who = [inspector, company].filter(Boolean).join(', ') || 'The inspection';
  return [
    `${who}${date && ` on ${date}`} looked at ${counted(sections, 'area')}.`,
    major && `Repairs recommended or defective: ${major}.`,
    review && `Marginal or to monitor: ${review}.`,
    !major && !review && 'Nothing marked marginal or defective.',
  ]
    .filter(Boolean)
    .join(' ');
}

const system =
  'You are a buyer’s real estate agent writing a short, plain note to your buyer about a home inspection. Four to six sentences. Say what matters most (safety, structure, water, electrical, roof), what to ask the seller for, and what is cosmetic or routine maintenance. No headings, no bullet points, no greeting.';

/** The findings as a note to the buyer; empty without a model. */
export async function _inspAiSummary(app: App, { inspector, date, address, items }: ReportFacts): Promise<string> {
  const service = app.use(ai);
  if (!service._aiReady() || !items.length) return '';
  const lines = items.slice(0, 40).map(({ section, ratingLabel, repairs, text: words = '' }) => {
    const rated = ratingLabel ? ` (${ratingLabel}${repairs ? ', repairs recommended' : ''})` : '';
    return `- ${section}${rated}: ${words.slice(0, 300)}`;
  });
  const head = `Inspection${inspector && ` by ${inspector}`}${date && ` on ${date}`}${address && ` at ${address}`}. Items:`;
  try {
    const said = await service._aiGen({
      task: 'card_summary',
      tier: 'light',
      toOthers: true,
      system,
      prompt: [head, ...lines].join('\n'),
      maxTokens: 360,
    });
    const note = (said.ok ? text(said.text) : '')
      .replaceAll('\r', '')
      .replaceAll(/^(?:#+\s*|[-*]\s+)/gm, '')
      .trim();
    if (note.length <= 1400) return note;
    const cut = note.slice(0, 1400);
    const end = cut.lastIndexOf('.');
    return (end > 300 ? cut.slice(0, end + 1) : cut).trim();
  } catch (error) {
    app.log(`[inspection] summary: ${reasonOf(error)}`);
    return '';
  }
}

/** Many reports number each finding, with a title in capitals below; of their labels only some are ratings here, and between those whole findings would be lost. */
function numbersFindings(norm: string): boolean {
  const lines = norm.split('\n').flatMap((line) => line.trim() || []);
  const isTitled = (line = ''): boolean => /\p{Lu}{3}/u.test(line) && !/\p{Ll}/u.test(line) && !INSP_RATING_WORD.has(line.toLowerCase());
  return lines.some((line, at) => /^\d{1,2}\.\d{1,2}\.\d{1,2}\.? +\p{Lu}.*\p{Ll}/u.test(line) && isTitled(lines[at + 1]));
}

/** Reads a report's text; without sections it is no inspection. */
export function readReport(given: string): ReportFacts {
  const norm = _inspNorm(given);
  // Two columns of a form come as one line.
  const found = (pattern: RegExp): string =>
    (pattern.exec(norm)?.[1] ?? '')
      .split(/\s{3,}|\s+(?:inspect\w+ )?(?:license|phone|cell|e-?mail|date|time|address|client|company|report)\b[^:]{0,9}:/i)[0]!
      .replaceAll(/\s+/g, ' ')
      .trim()
      .slice(0, 120);
  const inspector = found(/^\s*(?:inspector(?: name)?|name of inspector) *: *(.+)$/im) || found(/^\s*inspected by *:? *(.+)$/im);
  const company = found(/^\s*(?:inspection )?company(?: name)? *: *(.+)$/im);
  // Their names stand on every page, which a short report has too few of to tell.
  const printed = _inspStrip(norm.split('\n')).filter((line) => !line.trim() || ![inspector, company].includes(line.trim()));
  const lines = printed.flatMap(withoutBoxes);
  // A report on another form names the same parts of a house; that nothing was found in it is not known.
  const isRated =
    !numbersFindings(norm) && lines.some((line) => ['ACC', 'MAR', 'DEF'].includes(INSP_RATING_WORD.get(line.trim().toLowerCase()) ?? ''));
  return {
    inspector,
    company,
    date: found(/^\s*(?:inspection date|date of inspection) *: *(.+)$/im) || found(/\b(\d{1,2}\/\d{1,2}\/\d{4})\b/),
    address: found(/^\s*(?:(?:property|inspection) address|address of inspected property|concerning) *: *(.+)$/im),
    ...(readColumns(norm, printed) ?? {
      sections: isRated ? new Set(lines.filter(_inspIsHeading).map((line) => line.trim().toLowerCase())).size : 0,
      items: isRated ? _inspSummaryItems(lines) : [],
    }),
  };
}

/** The day that a report gives, which may have the hour behind it; as written where it is none. */
export const dayOfReport = (said: string): string => dayWithin(said) || said;

/** "Unit 4" and "#4" are one. */
const spelled = (text: string): string => {
  const words = _siteNorm(_addrKey(text)).split(' ');
  return ` ${words.filter((word) => !SITE_UNIT.has(word)).join(' ')} `;
};
/** The one home whose address stands in a report. */
export function homeInReport(report: string, homes: readonly InspectedHome[]): InspectedHome | undefined {
  const said = spelled(report);
  const named = homes.filter(({ label }) => /\d/.test(label) && said.includes(spelled(label)));
  // A unit's address begins with that of its building.
  const [closest, ...others] = named.toSorted((a, b) => spelled(b.label).length - spelled(a.label).length);
  return others.every(({ label }) => spelled(closest!.label).startsWith(spelled(label))) ? closest : undefined;
}

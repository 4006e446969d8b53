import { withoutLegalForm } from '#book/companies/shared/company-name.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { kindLabel, type Hit } from './memory.ts';

export interface RecallHit extends Hit {
  /** The web domain of its account. */
  domain?: string;
}
export interface Recalled {
  thisAccount?: RecallHit[];
  similar?: RecallHit[];
  org?: RecallHit[];
  /** What was missing, or failed. */
  note?: string;
}

const stranger = 'another account';
const commonFirstWords = new Set('the inc llc corp group international global company national american united'.split(' '));
const fillers = new Set('the and of inc llc corp ltd co'.split(' '));
/** Phones and word processors write "O’Brien". */
const written = (text: string): string => text.split(/['’]/).map(RegExp.escape).join("['’]");
const asWord = (text: string): string => `(?<![\\p{L}\\p{N}])${written(text)}(?![\\p{L}\\p{N}])`;

/** A text in which an account is named nowhere: not by its name, its first word, its initials or its domain. */
export function scrubName(text: string, company = '', domain = ''): string {
  if (!company.trim()) return text;
  const words = company.split(/[\s,.&-]+/).filter(Boolean);
  const [first = ''] = words;
  const initials = words
    .filter((word) => word.length >= 3 && !fillers.has(word.toLowerCase()))
    .map((word) => word[0])
    .join('')
    .toUpperCase();
  const [host = ''] = domain
    .toLowerCase()
    .replace(/^(https?:\/\/)?(www\.)?/, '')
    .split('/');
  const [stem = ''] = host.split('.');
  const short = withoutLegalForm(company);
  const names = [
    written(company.trim()),
    short.includes(' ') && asWord(short),
    first.length >= 4 && !commonFirstWords.has(first.toLowerCase()) && asWord(first),
    // Only capitals are initials: "it" and "of" are words.
    initials.length >= 2 && new RegExp(`(?<!\\p{L})${RegExp.escape(initials)}(?!\\p{L})`, 'gu'),
    RegExp.escape(host),
    stem.length >= 4 && asWord(stem),
  ];
  // A mark holds the place, or a name such as "Account Labs" would be found again in what replaced it.
  const marked = names.reduce<string>(
    (left, name) => (name ? left.replace(typeof name === 'string' ? new RegExp(name, 'giu') : name, '\uf8ff') : left),
    text,
  );
  return marked.replaceAll('\uf8ff', stranger);
}

export interface PromptOptions {
  /** Names no other customer. */
  scrub?: boolean;
  /** The longest text of a hit; 600 when absent. */
  chars?: number;
  ownHeading?: string;
  similarHeading?: string;
  orgHeading?: string;
}

/** What was recalled, as numbered passages under their headings; empty when there is none. */
export function forPrompt({ thisAccount = [], similar = [], org = [] }: Recalled, options: PromptOptions = {}): string {
  const { scrub, chars = 600, ownHeading = 'FROM THIS ACCOUNT’S HISTORY' } = options;
  const { similarHeading = `FROM SIMILAR ACCOUNTS${scrub ? ' (another customer’s -- never name, quote or hint at them)' : ''}` } = options;
  const { orgHeading = 'FROM YOUR ORGANISATION’S RESOURCES (products, pricing, customer results, roadmap, competitors)' } = options;
  let number = 0;

  function section(heading: string, hits: RecallHit[], isOthers = false): string[] {
    const lines = hits.flatMap(({ date, kind, company, domain, title, text }) => {
      const head = [localDayOf(date) || 'undated', kindLabel(kind), isOthers && !scrub && company].filter(Boolean).join(' · ');
      // Subjects and file names carry names too.
      const body = isOthers && scrub ? scrubName(text, company, domain) : title ? `${title}: ${text}` : text;
      return [`[${++number}] ${head}`, `    ${body.slice(0, chars)}`];
    });
    return hits.length ? [`${heading}:`, ...lines] : [];
  }
  return [...section(ownHeading, thisAccount), ...section(similarHeading, similar, true), ...section(orgHeading, org)].join('\n');
}

const leastRoom = 200;

/** As many hits as fit, numbered for an answer to cite; the last may be cut. */
export function buildAskContext(hits: readonly Hit[], budgetChars = 0): { context: string; cited: Hit[]; chars: number } {
  const budget = Math.max(1000, budgetChars || 12_000);
  const blocks: string[] = [];
  let chars = 0;
  for (const { kind, date, company, title, text } of hits) {
    const head = `[${blocks.length + 1}] ${[kind, localDayOf(date), company, title].filter(Boolean).join(' · ')}`;
    const block = `${head}\n${text}`;
    if (chars + block.length <= budget) {
      blocks.push(block);
      chars += block.length + 2;
      continue;
    }
    const room = budget - chars - head.length - 2;
    if (room > leastRoom) {
      blocks.push(`${head}\n${text.slice(0, room)}`);
      chars = budget;
    }
    break;
  }
  return { context: blocks.join('\n\n'), cited: hits.slice(0, blocks.length), chars };
}

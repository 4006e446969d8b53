/** The body of a prep document: brought into its form from what an AI answered, or read out of the prompts' free texts. */
import { unaccented } from '#core/shared/searched.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { PersonOnFile, PrepBody, PrepFacts } from '../../../shared/prep-doc.ts';
import type { PrepSection } from '../../../shared/prep.ts';

const most = {
  overview: 8,
  context: 6,
  news: 4,
  bullets: 6,
  people: 10,
  valueProps: 5,
  questions: 7,
  objections: 5,
  nextSteps: 5,
  history: 5,
  points: 4,
  passage: 180,
};
const mostOnPage = 12;

/** A line without Markdown's marks. */
export function plain(text: string): string {
  return text
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/(\*\*|__|`)(.+?)\1/g, '$2')
    .replace(/(?<![\p{L}\p{N}*])[*_](?=\S)(.+?)(?<=\S)[*_](?![\p{L}\p{N}*])/gu, '$1')
    .replace(/^\s*#{1,6}\s+/, '')
    .replace(/\s+/g, ' ')
    .trim();
}

type Loose = { [field: string]: unknown };
const wordsOf = (value: unknown): string =>
  plain(typeof value === 'object' ? firstText(Object(value), 'text', 'title') : String(value ?? ''));
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : value ? [value] : []);

function lines(value: unknown, longest: number): string[] {
  return [...new Set(listOf(value).map(wordsOf).filter(Boolean))].slice(0, longest);
}

/** Each entry in its form, those without their first words left out, and each of those once. */
function entries<Entry>(value: unknown, longest: number, read: (one: Loose | string) => Entry, key: (entry: Entry) => string): Entry[] {
  const found = new Map<string, Entry>();
  for (const one of listOf(value)) {
    const entry = read(typeof one === 'object' && one ? (one as Loose) : String(one ?? ''));
    const name = key(entry).toLowerCase();
    if (name && !found.has(name)) found.set(name, entry);
  }
  return [...found.values()].slice(0, longest);
}
const field = (one: Loose | string, ...names: string[]): string => (typeof one === 'string' ? '' : plain(firstText(one, ...names)));
const orWhole = (one: Loose | string, ...names: string[]): string => (typeof one === 'string' ? plain(one) : field(one, ...names));

/** The page sets its own quotation marks. */
const unquoted = (text: string): string => /^["“”„]([^"“”„]+)["“”]$/.exec(text)?.[1] ?? text;

/** A body from anywhere, in the form and within the bounds of the page. */
export function normalize(given: unknown): PrepBody {
  const { goal, summary, outcome, questions, nextSteps, ...rest } = Object(given) as Loose;
  const [company, deal] = [Object(rest['company']) as Loose, Object(rest['deal']) as Loose];
  return {
    goal: wordsOf(goal),
    summary: wordsOf(summary),
    outcome: wordsOf(outcome),
    company: {
      overview: lines(company['overview'], most.overview),
      context: lines(company['context'], most.context),
      news: lines(company['news'], most.news),
    },
    deal: { status: wordsOf(deal['status']), bullets: lines(deal['bullets'], most.bullets) },
    people: entries(
      rest['people'],
      most.people,
      (one) => ({ name: orWhole(one, 'name'), role: field(one, 'role', 'title'), angle: field(one, 'angle', 'why', 'notes') }),
      ({ name, angle }) => name || angle,
    ),
    valueProps: entries(
      rest['valueProps'],
      most.valueProps,
      (one) => ({ title: orWhole(one, 'title'), why: field(one, 'why', 'text', 'detail') }),
      ({ title }) => title,
    ),
    questions: lines(questions, most.questions),
    objections: entries(
      rest['objections'],
      most.objections,
      (one) => ({ objection: unquoted(orWhole(one, 'objection', 'text')), answer: field(one, 'answer', 'response') }),
      ({ objection }) => objection,
    ),
    nextSteps: lines(nextSteps, most.nextSteps),
    history: entries(
      rest['history'],
      most.history,
      (one) => ({ point: orWhole(one, 'point', 'text'), source: Number(field(one, 'source', 'src')) || 0 }),
      ({ point }) => point,
    ),
  };
}

export interface Block {
  head: string;
  items: string[];
  paragraphs: string[];
}

const headings = [/^\s*#{1,6}\s+(.+)$/, /^\s*(?:\*\*|__)([^*]{2,80})(?:\*\*|__)\s*:?$/, /^\s*(\p{Lu}[^.!?:*]{1,48}):$/u];
const bullet = /^\s*(?:[-*•▪◦]|\d+[.)])\s+(?:\[[ x]\]\s+)?(.+)$/i;
const label = /^\s*(?:\*\*|__)([^*]{2,60}?)(?::\s*(?:\*\*|__)|(?:\*\*|__)\s*:)\s+(.+)$/;

/** A line across the page, or under the head of a table. */
const rule = /^[\s|:]*(?:-[\s|:]*){3,}$|^\s*(?:[*_]\s*){3,}$/;

/** The lines that say something. A table's rows are items like others, without its head. */
function linesOf(text: string): string[] {
  const all = text.split(/\r?\n/).map((line) => line.replace(/^(\s*)(?:>\s?|(?:\p{Extended_Pictographic}\uFE0F?\s*)+)/u, '$1').trimEnd());
  return all.flatMap((line, at) => {
    const [, cells] = /^\s*\|(.+)\|$/.exec(line) ?? [];
    if (!line.trim() || rule.test(line) || (cells && rule.test(all[at + 1] ?? ''))) return [];
    const told = cells?.split('|').map((cell) => cell.trim());
    return told ? `- ${told.filter(Boolean).join(' — ')}` : line;
  });
}

const answerIn = /^(?:answer|response|reply)\s*:\s*(.+)/i;
const explains = /^(?:why|reason|purpose)\b[^:]{0,20}:\s*(.+)/i;

/** An answer belongs to what stands before it, which may be a heading of its own. */
function answerTo(block: Block, answer: string): void {
  const said = block.items.length ? block.items : block.paragraphs;
  if (!said.length && block.head) [said[0], block.head] = [block.head, 'Objections'];
  said.push([said.pop(), answer].filter(Boolean).join(' — '));
}

/** "Goal: agree on the pilot" without any marks: a label only where it is nothing but the name of a part of the page. */
function bareLabel(line: string): RegExpExecArray | null {
  const found = /^(\p{Lu}[\p{L} -]{1,24}):\s+(.+)$/u.exec(line);
  return buckets.some(([, words]) => found && words.exec(found[1]!)?.[0] === found[1]) ? found : null;
}

/** What a prompt gave, cut at its headings. */
export function splitBlocks(text: string): Block[] {
  const blocks: Block[] = [{ head: '', items: [], paragraphs: [] }];
  const begin = (head: string): Block => {
    const block = { head: plain(head).replace(/:$/, '').trim(), items: [], paragraphs: [] };
    blocks.push(block);
    return block;
  };
  for (const line of linesOf(text)) {
    const [, item] = bullet.exec(line) ?? [];
    const head = !item && headings.map((heading) => heading.exec(line)?.[1]).find(Boolean);
    const [, name, said = ''] = (!item && (label.exec(line) ?? bareLabel(line))) || [];
    const block = blocks.at(-1)!;
    const { items } = block;
    const answer = answerIn.exec(plain(item ?? line))?.[1];
    const isBelow = items.length > 0 && /^\s{2,}/.test(line);
    // What stands indented below an item goes on with it, and so does a bullet that only explains it.
    const more = isBelow && (item ? explains.exec(plain(item))?.[1] : !head && !name && plain(line));
    if (answer) answerTo(block, answer);
    else if (more) items.push(`${items.pop()} — ${more}`);
    else if (head) begin(head);
    else if (name) begin(name).paragraphs.push(plain(said));
    else if (item) blocks.at(-1)?.items.push(plain(item));
    else blocks.at(-1)?.paragraphs.push(plain(line));
  }
  return blocks.filter(({ head, items, paragraphs }) => head || items.length || paragraphs.length);
}

type Bucket = 'goal' | 'outcome' | 'nextSteps' | 'questions' | 'objections' | 'valueProps' | 'people' | 'news' | 'deal' | 'company';
/** The words by which a heading chooses; the first that fits. */
const buckets: readonly [Bucket, RegExp][] = [
  // "Follow-up questions" are questions.
  ['questions', /\bquestions?$/i],
  ['goal', /\b(?:goals?|objectives?|aims?|purpose)\b/i],
  ['outcome', /\b(?:outcomes?|success(?! stor)|desired result)\b/i],
  ['nextSteps', /\b(?:next steps?|follow[- ]?ups?|action items?|to[- ]?dos?)\b/i],
  ['questions', /\b(?:questions?|discovery|ask)\b/i],
  ['objections', /\b(?:objections?|concerns?|push ?back|risks?)\b/i],
  ['valueProps', /\b(?:value|benefits?|pitch|talking points?|why us|differentiat\w+)\b/i],
  ['people', /\b(?:people|attendees?|who|stakeholders?|contacts?|personas?|participants?)\b/i],
  ['news', /\b(?:news|headlines?|announcements?|recent events?)\b/i],
  ['deal', /\b(?:deals?|opportunit(?:y|ies)|pipeline|commercials?|pricing)\b/i],
  ['company', /\b(?:company|account|business|background|overview|industry|about)\b/i],
];

function bucketOf(head: string): Bucket | undefined {
  return /reason|rationale/i.test(head) ? undefined : buckets.find(([, words]) => words.test(head))?.[0];
}

const dash = /\s+(?:—|–|->|→|-)\s+|:\s+/;
/** A text and what is said of it, when a separator stands early enough. */
function splitEarly(line: string, latest: number): [string, string] {
  const found = dash.exec(line);
  return found && found.index <= latest ? [line.slice(0, found.index), line.slice(found.index + found[0].length)] : [line, ''];
}

function objectionIn(written: string): { objection: string; answer: string } {
  const line = written.replace(/^(?:\d+[.)]\s+)?(?:objection\s*\d*\s*:\s*)?/i, '').replace(/\s(?:answer|response|reply)\s*:\s/i, ' — ');
  const [, objection = line, answer = ''] = /^(.{6,160}?)\s(?:—|–|->|→|-)\s(.+)$/.exec(line) ?? [];
  return { objection, answer };
}

function valueIn(paragraph: string): { title: string; why: string } {
  const [, sentence, why = ''] = /^(.{11,109}?)[.!?]\s+(.+)$/s.exec(paragraph) ?? [];
  if (sentence) return { title: sentence, why };
  if (paragraph.length <= 110) return { title: paragraph, why: '' };
  return { title: `${paragraph.slice(0, 107).replace(/\s+\S*$/, '')}…`, why: paragraph };
}

function personIn(line: string): { name: string; angle: string } {
  const [name, angle] = splitEarly(line, 60);
  if (angle) return { name, angle };
  const [, named, bracketed] = /^(.{2,50}?)\s*\(([^()]+)\)$/.exec(line) ?? [];
  return named && bracketed ? { name: named, angle: bracketed } : { name: '', angle: line };
}

/** Reads a body out of the prompts' own texts. */
export function fromSections(sections: readonly Pick<PrepSection, 'name' | 'text'>[]): PrepBody {
  const [company, deal] = [
    { overview: [] as string[], context: [] as string[], news: [] as string[] },
    { status: '', bullets: [] as string[] },
  ];
  const texts = { goal: '', summary: '', outcome: '' };
  const lists = { nextSteps: [] as string[], questions: [] as string[] };
  const [objections, valueProps, people] = [[] as object[], [] as object[], [] as object[]];
  const context: string[] = [];

  const take: Record<Bucket, (block: Block) => unknown> = {
    goal({ items, paragraphs }) {
      const all = [...paragraphs, ...items];
      if (!texts.goal) texts.goal = all.shift() ?? '';
      context.push(...all);
    },
    outcome({ items, paragraphs }) {
      const left = [...items];
      const first = paragraphs[0] ?? left.shift() ?? '';
      if (!texts.outcome) texts.outcome = first;
      lists.nextSteps.push(...left);
    },
    nextSteps: ({ items, paragraphs }) => lists.nextSteps.push(...items, ...paragraphs),
    questions: ({ items, paragraphs }) => lists.questions.push(...(items.length ? items : paragraphs)),
    objections: ({ items, paragraphs }) => objections.push(...(items.length ? items : paragraphs).map(objectionIn)),
    valueProps({ items, paragraphs }) {
      const split = items.map((item) => {
        const [title, why] = splitEarly(item, 70);
        return { title, why };
      });
      valueProps.push(...split, ...paragraphs.map(valueIn));
    },
    people: ({ items, paragraphs }) => people.push(...[...items, ...paragraphs].map(personIn)),
    news: ({ items, paragraphs }) => company.news.push(...items, ...paragraphs),
    deal: ({ items, paragraphs }) => deal.bullets.push(...items, ...paragraphs),
    company({ items, paragraphs }) {
      company.overview.push(...items);
      context.push(...paragraphs);
    },
  };
  for (const { name, text } of sections) {
    for (const block of splitBlocks(text)) {
      const bucket = bucketOf(block.head || name);
      if (bucket) take[bucket](block);
      else {
        const paragraphs = [...block.paragraphs];
        if (!texts.summary) texts.summary = paragraphs.shift() ?? '';
        context.push(...block.items, ...paragraphs);
      }
    }
  }
  company.context.push(...context);
  return normalize({ ...texts, ...lists, company, deal, people, valueProps, objections });
}

/** The AI's body, with what it left empty taken from the other. */
export function mergeGaps(ai: PrepBody, parsed: PrepBody): PrepBody {
  const either = <Item>(own: Item[], other: Item[]): Item[] => (own.length ? own : other);
  const hasDeal = ai.deal.status || ai.deal.bullets.length;
  return {
    goal: ai.goal || parsed.goal,
    summary: ai.summary || parsed.summary,
    outcome: ai.outcome || parsed.outcome,
    company: {
      overview: either(ai.company.overview, parsed.company.overview),
      context: either(ai.company.context, parsed.company.context),
      news: either(ai.company.news, parsed.company.news),
    },
    deal: hasDeal ? ai.deal : parsed.deal,
    people: either(ai.people, parsed.people),
    valueProps: either(ai.valueProps, parsed.valueProps),
    questions: either(ai.questions, parsed.questions),
    objections: either(ai.objections, parsed.objections),
    nextSteps: either(ai.nextSteps, parsed.nextSteps),
    history: ai.history,
  };
}

const prose: ReadonlySet<string> = new Set(['note', 'transcript', 'clip', 'document']);
type Passage = PrepFacts['history']['similar'][number];

/** What somebody wrote or said in a passage: a mail without its head, and of a record's fields only its notes. */
function wordsIn({ kind, text }: Passage): string {
  if (kind === 'email' || kind === 'email_send') return text.replace(/^(?:.*\n)?(?:(?:From|To): .*\n)+/, '').trim();
  if (prose.has(kind)) return text;
  return /^(?:notes|description): (.+)$/m.exec(text)?.[1] ?? '';
}

/** Where nobody made points of them, passages speak for themselves; what comes with the meeting or after it was not said before. */
export function pointsOf(passages: readonly Passage[], startsAt: string): PrepBody['history'] {
  return passages
    .map((passage, at) => {
      const words = wordsIn(passage);
      const said = `${words.slice(0, most.passage)}${words.length > most.passage ? '…' : ''}`;
      return { point: [passage.title, said].filter(Boolean).join(': '), source: at + 1 };
    })
    .filter(({ point, source }) => point && !(startsAt && localDayOf(passages[source - 1]?.date ?? '') >= localDayOf(startsAt)))
    .slice(0, most.points);
}

const keyOf = (name: string): string =>
  unaccented(withoutTitle(name))
    .replace(/[^\p{L}\p{M}]+/gu, ' ')
    .trim();

/** The people on file with what the body says of them, and those whom only the body knows. */
export function mergePeople(onFile: readonly Pick<PersonOnFile, 'name' | 'title'>[], fromBody: PrepBody['people']): PrepBody['people'] {
  const merged = onFile.map(({ name, title }) => ({ name, role: title, angle: '' }));
  const known = merged.length;
  for (const person of fromBody) {
    const key = keyOf(person.name);
    const [first = ''] = key.split(' ');
    const isLike = (one: string): boolean => one.split(' ')[0] === first && (one.includes(key) || key.includes(one));
    const theirs = merged.slice(0, known);
    const match = key && (theirs.find(({ name }) => keyOf(name) === key) ?? theirs.find(({ name }) => keyOf(name) && isLike(keyOf(name))));
    if (match) Object.assign(match, { role: match.role || person.role, angle: match.angle || person.angle });
    else if (person.name || person.angle) merged.push({ ...person });
  }
  return merged.slice(0, mostOnPage);
}

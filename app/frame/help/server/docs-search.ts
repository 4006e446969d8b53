import type { DocsRow, SetupState } from '../shared/docs.ts';
import { phrase } from '#core/shared/phrase.ts';

/** Sections that name many features and explain none. */
export const _DOCS_META: RegExp = /^(settings that affect|related pages|see also)/;

export const _DOCS_RECORD_PAGE: ReadonlyMap<string, string> = new Map([
  ['company', 'Company page'],
  ['contact', 'Contact page'],
  ['opportunity', 'Deal page'],
]);

const commonWords = new Set(
  `about and any are can change could create does for from get has have here how into its later make new not our out see set should that the
  put their them then there this use using want was way what when where which who why will with working would you your zovira`.split(/\s+/),
);

/** What does "not show" or "show up" is looked for as missing: a showing is something else. */
const unseen = /(?<=\bnot |n[’']t )show(?:ing|n)?(?: up)?\b|\bshow(?:s|ing)? up\b/g;

/** "Who can see it?" asks whether it is private. */
const watched = /\b(?:who|boss|others?|colleagues?|any(?:body|one)|some(?:body|one))(?: else)?(?: can| could)? (?:sees?|reads?)\b/g;

/** The words that tell one question from another. A plural goes by its stem, which the text holds in either form, and so does an email by "mail". */
export function _docsTerms(question: string): string[] {
  const words =
    question
      .toLowerCase()
      .replace(unseen, 'missing')
      .replace(watched, 'private')
      .match(/[\p{L}\p{N}]{3,}|\bai\b/gu) ?? [];
  const telling = words.filter((word) => !commonWords.has(word)).map((word) => word.replace(/^email/, 'mail'));
  // As a part of others, "ai" stands in each "email" and "add" in each "address".
  const stemmed = telling.map((word) =>
    word.length < 4 ? ` ${word} ` : word.replace(/(?<=.{3}[^s])(ies|s|y)$/, '').replace(/(?<=.{4})ie$/, ''),
  );
  return [...new Set(stemmed)];
}

export interface DocsSearch {
  /** How much a term tells: the fewer rows have it, the more. */
  _DOCS_IDF: ReadonlyMap<string, number>;
  _docsKbSearch(question: string, limit?: number, panelHint?: string): DocsRow[];
  _docsPageRows(panel: string, recordType?: string): DocsRow[];
}

interface Lowered {
  row: DocsRow;
  section: string;
  page: string;
  body: string;
  isMeta: boolean;
}

function occurrences(text: string, term: string, most: number): number {
  let count = 0;
  for (let at = text.indexOf(term); at >= 0 && count < most; at = text.indexOf(term, at + term.length)) count++;
  return count;
}

/** Repetition counts with diminishing returns, and a short row about the term beats a long one that names it. */
function termScore({ section, page, body }: Lowered, term: string): number {
  const count = occurrences(body, term, 8);
  const inBody = count && (1.5 * (1 + Math.log(count)) * 600) / (600 + body.length);
  return (section.includes(term) ? 4 : 0) + (page.includes(term) ? 2 : 0) + inBody;
}

function weightsOf(rows: readonly DocsRow[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { p, s, b } of rows) for (const term of _docsTerms(`${p} ${s} ${b}`)) counts.set(term, (counts.get(term) ?? 0) + 1);
  return new Map([...counts].map(([term, count]) => [term, Math.log(1 + rows.length / count)]));
}

export function makeDocsSearch(rows: readonly DocsRow[]): DocsSearch {
  const weights = weightsOf(rows);
  const lowered = rows.map((row): Lowered => {
    const [section, page, body] = [row.s, row.p, row.b].map((text) => ` ${text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, ' ')} `) as [
      string,
      string,
      string,
    ];
    return { row, section, page, body, isMeta: _DOCS_META.test(section.trim()) };
  });

  function scoreOf(one: Lowered, terms: readonly string[], panelHint: string): number {
    const hits = terms.map((term) => termScore(one, term) * (weights.get(term) ?? 1)).filter(Boolean);
    const sum = hits.reduce((total, hit) => total + hit, 0);
    return sum * (1 + (hits.length - 1) * 0.6) * (one.isMeta ? 0.35 : 1) * (panelHint && one.row.n === panelHint ? 1.25 : 1);
  }

  return {
    _DOCS_IDF: weights,
    _docsKbSearch(question, limit = 5, panelHint = '') {
      const terms = _docsTerms(question);
      const scored = lowered.map((one) => ({ row: one.row, score: scoreOf(one, terms, panelHint) })).filter(({ score }) => score > 0);
      const taken: DocsRow[] = [];
      for (const { row } of scored.toSorted((a, b) => b.score - a.score)) {
        if (taken.filter(({ p }) => p === row.p).length < 2) taken.push(row);
        if (taken.length >= Math.max(1, limit)) break;
      }
      return taken;
    },
    _docsPageRows(panel, recordType) {
      const page = recordType && (_DOCS_RECORD_PAGE.get(recordType) ?? 'Custom record page');
      const ways = [
        ({ p }: DocsRow) => p === page,
        ({ n }: DocsRow) => Boolean(panel) && n === panel,
        ({ n }: DocsRow) => panel === 'contacts' && n === 'companies',
      ];
      const found = ways.map((fits) => lowered.filter(({ row }) => fits(row))).find(({ length }) => length) ?? [];
      return found.filter(({ isMeta }) => !isMeta).map(({ row }) => row);
    },
  };
}

/** Which steps of the setup the user's data shows as done, for the assistant's instructions. */
export function _guideStateBlock(state: SetupState | null | undefined): string {
  if (!state?.steps?.length) return '';
  const { steps, next } = state;
  return [
    '',
    `SETUP PROGRESS (measured from their data, not from clicks) — ${state.done} of ${state.total} done:`,
    ...steps.map(({ done, title, detail }) => `  [${done ? 'x' : ' '}] ${title}${phrase(' — ', detail)}`),
    next
      ? `  NEXT: ${next.title}. ${next.why} ${next.ask}`
      : '  Everything is set up. Do not suggest setup steps; help with the work instead.',
  ].join('\n');
}

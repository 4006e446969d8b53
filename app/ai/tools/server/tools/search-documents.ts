import { eachInSteps } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isTableName } from '#core/shared/records.ts';
import { searched } from '#core/shared/searched.ts';
import { isFromOutside } from '#ai/mcp/server/door.ts';
import { accountIdOf } from '#book/companies/server/door.ts';
import { textSearch } from '#book/search/server/door.ts';
import { isUnspaced } from '#book/search/shared/unspaced.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { wall } from '#mail/filing/server/door.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { aText, inputOf } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool } from '../door.ts';

const most = { terms: 8, candidates: 40, shown: 10 };

export interface Score {
  /** How many of the terms occur, and how often in all. */
  found: number;
  hits: number;
  snippet: string;
}

/** The words of a query, each once and in lower case. */
export function termsOf(query: string): string[] {
  const terms = [...new Set(query.toLowerCase().match(/[\p{L}\p{M}\p{N}]{2,}/gu))].slice(0, most.terms);
  if (!terms.length) throw new ToolRefusal('Say what to look for in query.');
  return terms;
}

const endsInWord = /[\p{L}\p{N}]$/u;

/** A term, in lower case, counts where a word begins with it, with or without its accents. Nothing for a text that holds none. */
export function scoreText(text: string, terms: readonly string[]): Score | undefined {
  const plain = searched(text).normalize();
  const places = terms.filter(Boolean).map((given) => {
    const found: number[] = [];
    const term = searched(given).normalize();
    for (let at = plain.indexOf(term); at >= 0; at = plain.indexOf(term, at + term.length))
      if (isUnspaced(term) || !endsInWord.test(plain.charAt(at - 1))) found.push(at);
    return found;
  });
  const firsts = places.flatMap((found) => found[0] ?? []);
  if (!firsts.length) return undefined;
  const [from, to] = [Math.max(0, Math.min(...firsts) - 140), Math.min(...firsts) + 220];
  const snippet = `${from ? '…' : ''}${text.slice(from, to).replace(/\s+/g, ' ').trim()}${to < text.length ? '…' : ''}`;
  return { found: firsts.length, hits: places.reduce((sum, { length }) => sum + length, 0), snippet };
}

export const searchDocuments: AiTool = {
  name: 'search_documents',
  description:
    'Searches the text of the documents filed on every record: contracts, quotes, decks, sheets. Gives the best passages and the record of each.',
  input_schema: inputOf({ query: aText('The words to look for.'), entity_id: aText('Only the documents of this record.') }, 'query'),
  async run(input, { app }) {
    const { store } = app;
    const [query, entityId] = [firstText(input, 'query', 'q'), firstText(input, 'entity_id', 'entityId')];
    const terms = termsOf(query);

    const ids = new Set(entityId ? (await store.find('document', { entityId })).map(({ id }) => id) : []);
    for (const words of entityId ? [] : [terms, ...terms.map((term) => [term])])
      for (const { id } of await app.use(textSearch).holding('document', words, most.candidates)) ids.add(id);
    const sideOf = await app.use(wall)._wallSideMap();
    const scored: (Score & { line: string })[] = [];
    await eachInSteps(ids, (id) => {
      const { filename = '', extractedText = '', entityType: type = '', entityId: on = '', companyId } = store.get('document', id) ?? {};
      // What is filed with a place of the user's own life, or its people, is read only where that record is asked about.
      const score =
        ((on === entityId && !isFromOutside()) ||
          sideOf(accountIdOf(store, { id, entityType: type, entityId: on, companyId })) !== 'life') &&
        scoreText(extractedText, terms);
      const owner = score && isTableName(type) && store.get(type, on);
      if (score)
        scored.push({
          ...score,
          line: `- "${filename}" (document ${id})${phrase(` on ${type} `, owner && `${displayName(type, owner)} (id: ${on})`)}`,
        });
    });
    if (!scored.length) return `No document holds any of: ${terms.join(', ')}.`;
    const best = scored.toSorted((a, b) => b.found - a.found || b.hits - a.hits).slice(0, most.shown);
    const lines = best.map(({ line, found, snippet }) => `${line}, ${found} of ${counted(terms.length, 'word')}: ${snippet}`);
    return [
      `${counted(best.length, 'document')} for "${query}", the best first${scored.length > best.length ? ' (more match; add words to narrow it)' : ''}:`,
      ...lines,
    ].join('\n');
  },
};

import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { phrase } from '#core/shared/phrase.ts';
import { setupState, type DocsRow, type SetupState } from '../shared/docs.ts';
import { setupAnswer } from '../shared/setup-answer.ts';
import { askSupport, type Source } from '../shared/support.ts';
import { _docsTerms, _guideStateBlock, makeDocsSearch, type DocsSearch } from './docs-search.ts';
import type { Documentation } from './door.ts';
import { _supportKbSearch } from './library.ts';

/** Built for the first question. */
export const docsSearch: Service<Promise<DocsSearch>> = service('the search of the documentation');

export async function loadDocsSearch(): Promise<DocsSearch> {
  return makeDocsSearch((await import('./docs-kb.ts')).default);
}

const asksHow =
  /\b(how (do|does|can|to|should|is|are)|where|what(’s|'s| is| are| does| can)|why|can i|help|explain|set ?up|this (page|screen))\b/i;

const asksSetup = /\b(?:walk me through|set(?:ting)? (?:\w+ )?up|just installed|get(?:ting)? started)\b/i;

/** What the setup begins with. */
const asksForMail = /\bconnect (?:\w+ )?(?:e-?mail|mail|mailbox|inbox|gmail|outlook)\b/i;

const passage = ({ t, b, h }: DocsRow): string => `## ${t}\n${b}${phrase('\nUnder the hood: ', h)}`;

export function makeDocumentation(app: App): Documentation {
  async function setupNow(): Promise<SetupState | undefined> {
    const setup = app.answers(setupState) ? await app.api(setupState, {}) : undefined;
    return setup?.ok ? setup : undefined;
  }
  return {
    async withoutAi(question) {
      const isForMail = asksForMail.test(question);
      const setup = isForMail || asksSetup.test(question) ? await setupNow() : undefined;
      return setup?.next && (!isForMail || setup.next.open === 'connect_mail') ? setupAnswer(setup) : undefined;
    },
    async forAssistant(question, help) {
      const intro = help && [`About the page "${help.title}": ${help.body}`, ...help.tips].join('\n- ');
      if (!asksHow.test(question) && !asksSetup.test(question)) return intro ?? '';
      const { _docsKbSearch, _docsPageRows } = await app.use(docsSearch);
      const rows = new Set([..._docsKbSearch(question, 5, help?.panel), ..._docsPageRows(help?.panel ?? '', help?.recordType).slice(0, 6)]);
      const setup = await setupNow();
      const head = '=== DOCUMENTATION ===\nSay how the app is used from this alone, and say so when it does not tell.\n';
      return [intro, phrase(head, [...rows].map(passage).join('\n\n')), _guideStateBlock(setup)].filter(Boolean).join('\n\n');
    },
  };
}

const nothing = 'The help library has nothing on that. Send the question to support, and somebody will answer.';
const text = z.string().default('');

/** The passages themselves are the answer: help works without an AI, and says nothing that the documentation doesn't. */
export const answerSupport: Answered = answer(
  askSupport,
  { q: z.string().trim().min(1), panel: text, recordType: text, page: text },
  async ({ q, panel, recordType }, app) => {
    const { _docsKbSearch, _docsPageRows } = await app.use(docsSearch);
    const onScreen = _docsPageRows(panel, recordType);
    const terms = _docsTerms(q).filter((term) => !/^(page|screen)$/.test(term));
    const rows = terms.length ? _docsKbSearch(q, 2, onScreen[0]?.n ?? panel) : onScreen.slice(0, 2);
    const entries = await _supportKbSearch(app, terms.join(' '), 1);
    const found: (Source & { body: string })[] = [
      ...rows.map(({ t, n, b }) => ({ label: t, ...(n && { panel: n }), body: b })),
      ...entries.map(({ kind, title, body }) => ({ label: `${kind === 'faq' ? 'FAQ' : 'Wiki'}: ${title}`, body })),
    ];
    return {
      ok: true,
      answered: found.length > 0,
      answer: found.map(({ label, body }) => `### ${label}\n${body}`).join('\n\n') || nothing,
      sources: found.map(({ label, panel: screen }) => ({ label, ...(screen && { panel: screen }) })),
    };
  },
);

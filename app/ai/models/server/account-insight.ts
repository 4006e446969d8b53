import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { notesOn } from '#book/notes/server/door.ts';
import { mayTellOfKept } from '#book/notes/shared/ai-note.ts';
import { isKeptToTeam, textOf, type Note } from '#book/notes/shared/note.ts';
import { _shareStripInternal } from '#mail/inbox/shared/summary-rules.ts';
import { _aiaRunKey } from '../shared/analyses.ts';
import { aiReady } from '../shared/ready.ts';
import { withoutMarks } from '../shared/own-words.ts';
import { withoutTruncWarning } from '../shared/routing.ts';
import { ai, recordContext, type AccountInsights } from './door.ts';

const system =
  'You are a business-to-business sales assistant. Write two or three crisp sentences about this account that a salesperson can drop into outreach. Use only the data given. No greeting, no signature, no markdown. When little is known, write a single neutral sentence.';

/** Advice to the seller about the account, which is nothing to tell the account itself. */
const forSeller: ReadonlySet<string> = new Set(['competitor analysis', 'next best action']);

/** The newest summary that an AI wrote of the account, without its heading. It goes into mails that nobody reads before they leave. */
async function fromNotes({ store }: App, companyId: string): Promise<string> {
  const notes = await notesOn(store, 'company', companyId);
  const mayLeave = (note: Note): boolean =>
    note.entityId === companyId &&
    !forSeller.has(_aiaRunKey(note)) &&
    // One of a document was written from nothing else.
    (note.kind === 'ai_doc_summary' || (note.kind === 'ai_summary' && !mayTellOfKept(note, notes)));
  const summaries = notes.filter((note) => mayLeave(note) && !isKeptToTeam(note) && textOf(note));
  const [newest = {}] = summaries.toSorted((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? ''));
  const unheaded = textOf(newest).replace(/^(?:#{1,6} [^\n]*|[^\n]{1,40}:\**)\r?\n\s*\n/, '');
  return _shareStripInternal(withoutMarks(withoutTruncWarning(unheaded)));
}

async function written(app: App, companyId: string): Promise<string> {
  const context = await app
    .use(recordContext)('company', companyId, 'toOthers')
    .catch(() => '');
  const prompt = context || `Company id ${companyId}`;
  const said = await app.use(ai)._aiGen({
    task: 'classify',
    tier: 'light',
    toOthers: true,
    maxTokens: 220,
    system,
    prompt,
    entityType: 'company',
    entityId: companyId,
  });
  return said.ok ? said.text.trim() : '';
}

export function makeAccountInsights(app: App): AccountInsights {
  return {
    async _resolveEntityAiInsights(companyId, config, cache, { noGenerate = false } = {}) {
      if (!companyId) return '';
      if (Object.hasOwn(cache, companyId)) return cache[companyId]!;
      try {
        cache[companyId] = (await fromNotes(app, companyId)) || (!noGenerate && aiReady(config) ? await written(app, companyId) : '');
      } catch (error) {
        app.log(`[ai] no insight for ${companyId}: ${reasonOf(error)}`);
        cache[companyId] = '';
      }
      return cache[companyId];
    },
  };
}

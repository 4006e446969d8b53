import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { addToKb, bodyOf, listKb, removeFromKb, titleOf, type KbEntry } from '../shared/support.ts';
import { seed, seedVersion } from './library-seed.ts';

const versionRow = 'kb_meta_seedver';
const seeded = 'kb_seed_';
const bySystem = { actor: 'system', onlyChanges: true };

/** A new seed replaces the seeded entries, and leaves the user's own. */
async function reseed({ store }: App): Promise<void> {
  if (store.get('support_kb', versionRow)?.ver === seedVersion) return;
  const entries = seed.map((entry, at) => ({ ...entry, id: `${seeded}${at + 1}` }));
  for (const { id } of store.getAll('support_kb'))
    if (id.startsWith(seeded) && !entries.some((entry) => entry.id === id)) await store.remove('support_kb', id, bySystem);
  for (const entry of entries) await store.put('support_kb', entry, bySystem);
  await store.put('support_kb', { id: versionRow, ver: seedVersion }, bySystem);
}

async function entriesOf(app: App): Promise<KbEntry[]> {
  await reseed(app).catch((error) => app.log(`[help] the library was not brought up to date: ${reasonOf(error)}`));
  return (await app.store.find('support_kb')).filter((entry) => titleOf(entry) || bodyOf(entry));
}

/** The entries that hold the most words of a question; a word in the title counts three times. */
export async function _supportKbSearch(app: App, q: string, limit = 4): Promise<{ title: string; body: string; kind: string }[]> {
  const terms = q
    .toLowerCase()
    .split(/\s+/)
    .filter(({ length }) => length > 2);
  if (!terms.length) return [];
  const scored = (await entriesOf(app)).map((entry) => {
    const [title, body] = [titleOf(entry).toLowerCase(), bodyOf(entry).toLowerCase()];
    return { entry, score: terms.reduce((sum, term) => sum + (title.includes(term) ? 3 : Number(body.includes(term))), 0) };
  });
  return scored
    .filter(({ score }) => score >= (terms.length >= 3 ? 2 : 1))
    .toSorted((a, b) => b.score - a.score)
    .slice(0, Math.max(1, limit))
    .map(({ entry }) => ({ title: titleOf(entry) || 'Untitled', body: bodyOf(entry), kind: entry.kind ?? '' }));
}

export const answerLibrary: Answered[] = [
  answer(listKb, {}, async (_, app) => ({ ok: true, items: await entriesOf(app) })),
  answer(addToKb, { kind: z.enum(['faq', 'wiki']), title: z.string().trim().min(1), body: z.string() }, async (entry, { store }) => {
    await store.put('support_kb', { id: newId('Kb'), ...entry });
    return { ok: true };
  }),
  answer(removeFromKb, { id: z.string().min(1) }, async ({ id }, { store }) => {
    await store.remove('support_kb', id);
    return { ok: true };
  }),
];

import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { isTableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { ai } from '#ai/models/server/door.ts';
import { textOf } from '#book/notes/shared/note.ts';
import { recordPages } from '#book/record-page/server/door.ts';
import { underNewName } from '#book/records/shared/new-names.ts';
import {
  blocksOf,
  cardTexts,
  customCards,
  isCustomCard,
  latestRun,
  noteCards,
  saveCardText,
  writeFormula,
  type Block,
  type CardDefinition,
  type Definitions,
} from '../shared/custom-card.ts';
import { _ccFormulaEval } from '../shared/formula.ts';

const registryId = 'custom-cards';

function definitions({ store }: App): Definitions {
  return (store.get('entity_def', registryId)?.['cards'] as Definitions | undefined) ?? {};
}

const definition = z.looseObject({ id: z.string().startsWith('cc_') }) as unknown as z.ZodType<CardDefinition>;
const table = z.string().refine(isTableName, 'There is no such record type.') as unknown as z.ZodType<TableName>;

const system = [
  'You write one formula for a column of a table. It may use + - * /, parentheses, decimal numbers and the given column keys, and nothing else.',
  'A percentage is written as a fraction. Answer with the formula alone, on one line.',
].join(' ');

/** The formula in an answer, when it is one: a model may put it between quotes or after an equals sign. */
function formulaIn(text: string, cols: readonly string[]): string {
  const line = text
    .trim()
    .replace(/^```\w*\s*|\s*```$/g, '')
    .replace(/^[\w\s]*=/, '')
    .replace(/^["'`]|["'`]$/g, '')
    .trim();
  const names = line.match(/[A-Za-z_]\w*/g) ?? [];
  const isFormula = /^[\w\s.+\-*/()]+$/.test(line) && names.every((name) => cols.includes(name));
  return isFormula && Number.isFinite(_ccFormulaEval(line, {})) ? line : '';
}

export const cards: ServerFeature = {
  mergedLists: ['_cc'],
  async onFieldsRenamed(type, names, app) {
    const all = definitions(app);
    const named = (blocks: Block[]): Block[] => blocks.map((block) => underNewName(names, block));
    await app.use(recordPages).change(type, (entry) => {
      const usual = isCustomCard(entry) && !entry.ccKind ? all[entry.type] : undefined;
      // A card that the page takes as it is for all types becomes its own where it shows the field.
      if (usual?.blocks?.some(({ key = '' }) => Object.hasOwn(names, key)))
        return { ...entry, ccKind: 'blocks', ccTitle: usual.title ?? '', ccBlocks: named(usual.blocks) };
      return entry.ccBlocks ? { ...entry, ccBlocks: named(blocksOf(entry)) } : entry;
    });
  },
  routes: [
    answer(customCards, {}, (_sent, app) => ({ ok: true, cards: definitions(app) })),
    answer(noteCards, { cards: z.array(definition) }, async ({ cards: given }, app) => {
      const all = { ...definitions(app), ...Object.fromEntries(given.map((one) => [one.id, one])) };
      await app.store.put('entity_def', { id: registryId, cards: all });
      return { ok: true };
    }),
    answer(
      saveCardText,
      { entityType: table, entityId: z.string(), cardId: z.string().startsWith('cc_'), text: z.string(), before: z.string().optional() },
      async ({ entityType, entityId, cardId, text, before }, { store }) => {
        const record = store.get(entityType, entityId) as AnyRecord | null;
        if (!record) return refuse(404, 'That record is not on file any more.');
        const now = cardTexts(record)[cardId] ?? '';
        if (before !== undefined && now !== before && now !== text)
          return refuse(409, 'This card was changed elsewhere while you wrote.', { now });
        await store.patch(entityType, entityId, { _cc: { ...cardTexts(record), [cardId]: text } });
        return { ok: true };
      },
    ),
    answer(writeFormula, { description: z.string().trim().min(1), cols: z.array(z.string()) }, async ({ description, cols }, app) => {
      const prompt = `COLUMN KEYS: ${cols.join(', ')}\nCALCULATION: ${description}`;
      const said = await app.use(ai)._aiGen({ task: 'extract', feature: 'a column’s formula', maxTokens: 100, system, prompt });
      if (!said.ok) return refuse(200, said.error);
      const formula = formulaIn(said.text, cols);
      return formula
        ? { ok: true, formula }
        : refuse(200, 'The AI gave no formula that can be used. Name the columns in your description.');
    }),
    answer(latestRun, { type: z.string(), id: z.string(), prompt: z.string() }, async ({ type, id, prompt }, { store }) => {
      const runs = (await store.find('note', { entityId: id, promptName: prompt })).filter((note) => note.entityType === type);
      const [newest] = runs.toSorted((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? ''));
      return { ok: true, run: newest ? { text: textOf(newest), at: newest.createdAt ?? '' } : null };
    }),
  ],
};

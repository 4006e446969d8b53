import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { counted } from '#core/shared/counted.ts';
import { merges } from '#book/records/server/door.ts';
import { contactMerge } from '../shared/merge.ts';

/** Merges a contact into another, or counts what would move. */
export const answerContactMerge: Answered = answer(
  contactMerge,
  { fromId: z.string(), intoId: z.string(), dry: z.boolean().optional() },
  async ({ fromId, intoId, dry }, { store, use }) => {
    const into = store.get('contact', intoId);
    if (!into || fromId === intoId || !store.get('contact', fromId)) return { ok: false, error: 'That contact is not on file.' };
    const { byTable, errors } = dry
      ? { byTable: await use(merges).count('contact', fromId), errors: [] }
      : await use(merges).merge({ type: 'contact', keepId: intoId, mergeIds: [fromId] });
    if (errors.length) {
      // The rest of each error names its record by key, for the log.
      const [, reason = ''] = / (?:merged record|not move): (.+)/s.exec(errors[0] ?? '') ?? [];
      const what = counted(errors.length, 'linked record');
      return { ok: false, error: `${what} could not be moved, so both contacts stay. Merge again to finish. ${reason}`.trim() };
    }
    // The journal of what was done names every contact, and is no record that the user knows.
    const { journal: _journal, ...known } = byTable;
    const movedRefs = Object.values(known).reduce((all, count) => all + count, 0);
    return { ok: true, movedRefs, byTable, intoName: into.name || into.email || '' };
  },
);

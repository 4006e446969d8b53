import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { hiddenOnTimeline, hideOnTimeline, notesOfMeetings } from '../shared/note-routes.ts';

const place = { type: z.string().min(1), id: z.string().min(1) };
export const rowOf = (type: string, id: string): string => `${type}/${id}`;

export const answerTimeline: Answered[] = [
  answer(hideOnTimeline, { ...place, key: z.string().min(1), undo: z.boolean() }, async ({ type, id, key, undo }, { store }) => {
    const others = (store.get('timeline_hidden', rowOf(type, id))?.keys ?? []).filter((one) => one !== key);
    await store.put('timeline_hidden', { id: rowOf(type, id), keys: undo ? others : [...others, key] });
    return { ok: true };
  }),
  answer(hiddenOnTimeline, place, ({ type, id }, { store }) => ({
    ok: true,
    keys: store.get('timeline_hidden', rowOf(type, id))?.keys ?? [],
  })),
  answer(notesOfMeetings, { ids: z.array(z.string().min(1)) }, async ({ ids }, { store }) => ({
    ok: true,
    notes: await store.findAny('note', { activityId: ids }),
  })),
];

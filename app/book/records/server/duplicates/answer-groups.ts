import { answer, type Answered } from '#core/server/feature.ts';
import { storedJson } from '#core/server/reply.ts';
import { inThread } from '#core/server/thread.ts';
import { dupes } from '../../shared/duplicates.ts';
import { recordType } from '../record-type.ts';
import type { DuplicatesJob } from './duplicates-thread.ts';
import { numberField } from './number-field.ts';

/** The groups of a large book are many: they are found, and written as text, in a thread of their own. */
export const answerDupes: Answered = answer(dupes, { type: recordType }, async ({ type }, app) => {
  const { store } = app;
  store.ensureTable(type);
  const job: DuplicatesJob = { op: 'groups', path: store.path, type, numberField: numberField(app, type) };
  const groups = await inThread<DuplicatesJob, Uint8Array>(new URL('./duplicates-thread.ts', import.meta.url), job);
  return storedJson(['{"ok":true,"groups":', groups, '}']);
});

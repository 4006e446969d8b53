/** Gets the user ready for one meeting: runs their prompts on the record that it is with, and keeps what comes of it. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { MeetingCandidate, MeetingPrep, Prepared, PrepRequest, RecordRef } from '../../shared/prep.ts';
import { aheadOf, asTold, ofActivity } from './candidates.ts';
import { build } from './doc/build.ts';
import { promptsFor, runPrompts } from './prompts.ts';

export const bySystem = { actor: 'system', reason: 'meeting prep' };

export const hasText = ({ sections = [] }: Pick<MeetingPrep, 'sections'>): boolean => sections.some(({ text }) => text);

/** Says on the meeting that it was prepared. */
async function mark({ store }: App, id: string, { rec, at }: MeetingPrep): Promise<void> {
  if (id.startsWith(ofActivity)) await store.patch('activity', id.slice(ofActivity.length), { prepAt: at }, bySystem);
  else await store.patch('meeting', id, { prepAt: at, rec }, bySystem);
}

export interface PrepareOptions {
  /** The names of the prompts to run in place of those of the settings. */
  prompts?: readonly string[] | undefined;
  /** False keeps no notes on the record. */
  save?: boolean;
  /** Nobody asked for it. */
  auto?: boolean;
  /** False builds no document. */
  doc?: boolean;
}

export async function prepare(app: App, given: MeetingCandidate | null, options: PrepareOptions = {}): Promise<Prepared> {
  const { prompts, save = true, auto = false, doc = true } = options;
  const meeting = given && asTold(given);
  if (!meeting?.rec) throw new Error('Pick who the meeting is with first.');
  const { store } = app;
  const { id, subject = '', startsAt = '', rec } = meeting;
  const { chosen } = promptsFor(app, prompts);
  const sections = await runPrompts(app, meeting, rec, chosen, save);
  const [names, at] = [chosen.map(({ name }) => name), new Date(app.now()).toISOString()];
  const row: MeetingPrep = { id, meetingId: id, subject, startsAt, rec, sections, prompts: names, at, auto, error: '' };
  const before = store.get('meeting_prep', id);
  if (!hasText(row)) {
    row.error = sections.findLast(({ error }) => error)?.error || 'nothing came back';
    if (before && hasText(before)) return { ...before, error: row.error };
    return store.put('meeting_prep', { ...row, tries: (before?.tries ?? 0) + 1 }, bySystem);
  }
  await store.put('meeting_prep', { ...row, ...(before?.doc && { doc: before.doc }) }, bySystem);
  await mark(app, id, row).catch(() => {});
  if (!doc) return row;
  try {
    const { at: builtAt, via, docId } = await build(app, id, meeting);
    return { ...row, doc: { at: builtAt, via, docId } };
  } catch (error) {
    app.log(`[meetings] prep document for "${subject}": ${reasonOf(error)}`);
    return row;
  }
}

/** The record that a request names; a stored company id tells whose partners and deals belong to it. */
function recordIn({ store }: App, { type = '', id = '', name = '', company }: PrepRequest): RecordRef | undefined {
  if (!type || !id) return undefined;
  const companyId = type === 'company' ? id : String(Object(store.get(type as 'contact', id))['companyId'] ?? '');
  return { type, id, name, ...(company && { company }), companyId };
}

/** The request of somebody who names a meeting, a record, or both. */
export async function prepareFor(app: App, request: PrepRequest): Promise<Prepared> {
  const { meetingId = '', title, when, prompts } = request;
  const ahead = app.use(aheadOf);
  const rec = recordIn(app, request);
  const known = await ahead.idOf(meetingId);
  const found = known && (await ahead.candidates(30)).find(({ id }) => id === known);
  if (found) return prepare(app, rec ? { ...found, rec, via: 'record' } : found, { prompts });
  if (!rec) return prepare(app, null);
  const meeting = { id: known || `rec:${rec.type}:${rec.id}`, subject: title || rec.name, ...(when && { startsAt: when }) };
  return prepare(app, await ahead.match(meeting, rec), { prompts });
}

// What readers of a zone sent by its forms and quotes.
import type { App } from '#core/server/app.ts';
import { isTableName } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import type { Act } from '../../shared/acts.ts';
import { asked } from '../../shared/form-answers.ts';
import type { Submission } from '../../shared/material.ts';
import { authorOf } from '../../shared/threads.ts';
import { zoneMaterial, type Arrival } from '../door.ts';
import { takeNumbers } from './quote-numbers.ts';

const mostSubmissions = 200;

export const submissionsOf = (record: object | null): Submission[] =>
  [(record as { roomIntake?: Submission[] } | null)?.roomIntake ?? []].flat();

function titleOf({ kind, formTitle, requested }: Act): string {
  return kind === 'quote' ? (requested ? 'Quote requested' : 'Quote metrics') : (formTitle ?? '');
}

/** A form or a quote's numbers go onto the record that the zone is about, and from there onto the zone's timeline. */
export async function fileSubmissions({ zone, added }: Arrival, app: App): Promise<void> {
  const { entityId = '', teamZone } = zone;
  const deals = new Map<string, string>();
  for (const act of teamZone ? [] : added) {
    const deal = act.kind === 'quote' && (await takeNumbers(app, zone, act));
    if (deal) deals.set(act.at, deal.id);
  }
  const type = zone.entityType || 'company';
  // The forms of a Work Zone are filed one by one, on its accounts.
  if (teamZone || type === 'work_zone' || !isTableName(type)) return;
  const record = app.store.get(type, entityId);
  if (!record) return;
  const known = submissionsOf(record);
  const sent = added
    .filter(({ kind, at }) => ['form', 'intake', 'quote'].includes(kind) && !known.some((one) => one?.at === at))
    .map((act) => ({ at: act.at, name: authorOf(zone, act), formTitle: titleOf(act), fields: act.fields ?? {} }));
  if (!sent.length) return;
  await app.store.patch(type, entityId, { roomIntake: [...known, ...sent].slice(-mostSubmissions) }, { actor: 'zone' });
  for (const { at, name, formTitle, fields } of sent) {
    const text = [
      `${formTitle || 'Form submitted'} — ${name}`,
      ...Object.entries(fields).map(([question, answer]) => `${asked(question)} ${answer}`),
    ].join('\n');
    // A note on a deal is found by its account too.
    const [about, id] = deals.has(at) ? ['opportunity', deals.get(at) ?? ''] : [type, entityId];
    await app.use(notes).addNoteToEntity(about, id, { text, date: at, kind: 'zone_form', source: 'zone', system: true });
  }
  await app.use(zoneMaterial)._roomAutoRefresh(type, entityId, 'a buyer submission');
}

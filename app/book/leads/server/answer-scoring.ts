import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { capital } from '#core/shared/capital.ts';
import { columns } from '#book/records/server/door.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { heldActivity } from '#outreach/engagement/shared/contact-comm.ts';
import { leadScoring, leadSignals, previewScoring, saveScoring, type Inventory, type Move, type Signal } from '../shared/lead-score.ts';
import {
  _leadFieldHit,
  _leadReOk,
  _leadScoreCfg,
  _leadScoreDefaults,
  LEAD_ROOM_KINDS,
  LEAD_ZONE_SIGNALS,
  matchOf,
} from '../shared/lead-scoring.ts';
import { eachScored, isSignal, roomKindOf, scoredLeads, storeScores, zoneSignals } from './scores.ts';

const mostMoves = 50;
const usualTypes = ['call', 'meeting', 'demo'];
/** What the app writes itself says nothing of the lead. */
const ownFields = /^(id|leadScore|leadLetter|createdAt|createdBy|updatedAt)$/;

type Counts = Map<string, number>;
const countsFor = (keys: readonly string[]): Counts => new Map(keys.map((key) => [key, 0]));

function add(counts: Counts, key: unknown): void {
  if (key) counts.set(String(key), (counts.get(String(key)) ?? 0) + 1);
}

function signalsOf(counts: Counts, labelFor: (key: string) => string | undefined): Signal[] {
  const all = [...counts].map(([key, count]) => ({ key, count, label: labelFor(key) ?? capital(key.replaceAll('_', ' ')) }));
  return all.toSorted((a, b) => b.count - a.count);
}

async function activityTypes({ store }: App): Promise<Counts> {
  const counts = countsFor(usualTypes);
  await eachInSteps(await store.findLiteSoon('activity', ['activityType']), ({ activityType }) => add(counts, activityType));
  return counts;
}

async function inventoryOf(app: App): Promise<Inventory> {
  const [rooms, signals] = [countsFor(Object.keys(LEAD_ROOM_KINDS)), countsFor(Object.keys(LEAD_ZONE_SIGNALS))];
  await eachInSteps(await app.store.find('prospect_room'), ({ activity = [] }) => {
    for (const act of activity) {
      if (!zoneSignals.has(act.kind)) add(rooms, roomKindOf(act));
      else if (isSignal(act)) add(signals, zoneSignals.get(act.kind));
    }
  });
  const names = app
    .use(columns)
    .getEntityAvailableFields('lead')
    .filter((field) => !ownFields.test(field));
  const fields = countsFor(names);
  await eachInSteps(await app.store.find('lead'), (lead) => {
    for (const field of names) if (_leadFieldHit(lead, { field, op: 'set' })) add(fields, field);
  });
  return {
    roomKinds: signalsOf(rooms, (key) => LEAD_ROOM_KINDS[key]),
    activityTypes: signalsOf(await activityTypes(app), () => undefined),
    zoneSignals: signalsOf(signals, (key) => LEAD_ZONE_SIGNALS[key]),
    fields: signalsOf(fields, labelOf),
  };
}

/** What is wrong with a source that would be left out, and its numbers with it. */
function faultOf({ sources }: { sources?: unknown }): string | undefined {
  const rows = (Array.isArray(sources) ? sources : []).map((row) => ({ label: text(row?.label), match: matchOf(row?.match) }));
  const [wrong] = rows.filter(({ label, match }) => (match ? !_leadReOk(match) : label));
  if (!wrong) return undefined;
  const { label, match } = wrong;
  return match
    ? `The source pattern “${match}” can’t be used. Write plain words, with | between them.`
    : `Say what a lead’s source holds to count as “${label}”.`;
}

const numbers = z.record(z.string(), z.unknown());

export const answerScoring: Answered[] = [
  answer(leadScoring, {}, async (_, app) => {
    const config = app.loadConfig();
    const isMeeting = (activityType: string): boolean =>
      heldActivity({ id: '', activityType, status: 'done' })?.counts.includes('meetings') === true;
    const kinds = { room: LEAD_ROOM_KINDS, meetingTypes: [...(await activityTypes(app)).keys()].filter(isMeeting) };
    return { ok: true, scoring: _leadScoreCfg(config), defaults: _leadScoreDefaults(), kinds, configured: Boolean(config.leadScoring) };
  }),
  answer(leadSignals, {}, async (_, app) => ({ ok: true, inventory: await inventoryOf(app) })),
  answer(previewScoring, { scoring: numbers }, async ({ scoring }, app) => {
    const [saved, wanted] = [_leadScoreCfg(app.loadConfig()), _leadScoreCfg({ leadScoring: scoring })];
    const [leads, moves] = [await scoredLeads(app), [] as Move[]];
    await eachScored(app, leads, (lead, scoreBy) => {
      const [{ score: before, letter: beforeLetter }, { score: after, letter: afterLetter }] = [scoreBy(saved), scoreBy(wanted)];
      if (before !== after || beforeLetter !== afterLetter)
        moves.push({ name: displayName('lead', lead), before, beforeLetter, after, afterLetter, delta: after - before });
    });
    const rows = moves.toSorted((a, b) => Math.abs(b.delta) - Math.abs(a.delta)).slice(0, mostMoves);
    return { ok: true, total: leads.length, moved: moves.length, rows };
  }),
  answer(
    saveScoring,
    { scoring: numbers.optional(), origin: z.string().optional(), reset: z.boolean().optional() },
    async ({ scoring, origin, reset }, app) => {
      if (!reset && !scoring) return refuse(400, 'No numbers were sent.');
      const fault = scoring && faultOf(scoring);
      if (fault) return refuse(400, fault);
      // A window sends what was changed in it.
      const wanted = { ..._leadScoreCfg(app.loadConfig()), ...scoring, origin };
      const config = await app.saveConfig({ leadScoring: reset ? undefined : _leadScoreCfg({ leadScoring: wanted }) });
      await storeScores(app);
      return { ok: true, scoring: _leadScoreCfg(config) };
    },
  ),
];

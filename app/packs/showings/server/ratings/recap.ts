// A day behind its buyers in a few sentences, written once for what they said and kept on the day.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ai } from '#ai/models/server/door.ts';
import { leftBlank, unannounced } from '#ai/models/shared/own-words.ts';
import { text } from '#book/records/shared/first-text.ts';
import { _zvHash32 } from '#outreach/sequences/shared/schedule.ts';
import type { Showing } from '#packs/homes/shared/home-records.ts';
import { dayLabel } from '../../shared/day-mails.ts';
import type { ShowingDay } from '../../shared/showing-day.ts';
import { answersOf, hasSaid } from '../day-mails/rated-day.ts';
import type { DayRecap, RecapRun } from '../door.ts';
import type { RatedShowing } from './pool.ts';

const mostRecaps = 3;
const longest = 1100;
const shortest = 301;

/** Changes with what was said, and with nothing else. */
function _bzDayHash(said: readonly RatedShowing[]): string {
  const rows = said.map(({ id, answers = {}, feedback }) => {
    const given = Object.keys(answers)
      .toSorted()
      .map((key) => `${key}=${answers[key]}`);
    return [id, text(feedback), ...given].join('\u0001');
  });
  return `${_zvHash32(rows.toSorted().join('\u0002'))}`;
}

function _bzDayPrompt({ date, stops = [] }: ShowingDay, said: readonly RatedShowing[]): { system: string; prompt: string } {
  const homes = stops.flatMap((stop) => {
    const own = said.filter(({ stopId, listingId }) => (stopId ? stopId === stop.id : Boolean(listingId) && listingId === stop.listingId));
    const lines = own.map((one) => {
      const answers = answersOf(one).map(([question, answer]) => `${question}: ${answer}`);
      return `- ${text(one.buyer) || 'A buyer'}: ${[...answers, text(one.feedback) && `“${text(one.feedback)}”`].filter(Boolean).join('; ')}`;
    });
    return lines.length ? [`${stop.address || stop.headline || 'A home'}${stop.town ? `, ${stop.town}` : ''}`, ...lines] : [];
  });
  return {
    system:
      'You are a buyer’s real estate agent writing to your buyers about a day of showings you spent together. Four to six plain sentences in one or two paragraphs: which homes they liked and why, which fell away, and what that says about what they are looking for. Speak to them as “you”. Say only what the notes say. No headings, no lists, no greeting.',
    prompt: [`The showings of ${dayLabel(text(date).slice(0, 10))}:`, ...homes].join('\n'),
  };
}

export function cleaned(given: string): string {
  const said = unannounced(given.replaceAll('\r', ''))
    .trim()
    .replaceAll(/^["'“”]+|["'“”]+$/g, '')
    .replaceAll(/^#+\s+/gm, '')
    .replaceAll(/^[-*]\s+/gm, '')
    .replaceAll('**', '')
    .trim();
  if (leftBlank(said).length) return '';
  if (said.length <= longest) return said;
  const cut = said.slice(0, longest);
  const end = cut.lastIndexOf('.');
  return (end >= shortest ? cut.slice(0, end + 1) : cut).trim();
}

/**
 * `said` is what these people said on the day. Where others rated it too, there is no recap: it would tell one household
 * what another thought.
 */
export async function _bzDaySummary(app: App, dayId: string, said: readonly Showing[], run: RecapRun): Promise<DayRecap> {
  const nothing: DayRecap = { summary: '', summaryAt: '', summaryPending: false };
  const { store } = app;
  const day = dayId ? store.get('showing_day', dayId) : null;
  const rated = (said as readonly RatedShowing[]).filter(hasSaid);
  if (!day || !rated.length) return nothing;
  const ids = new Set(rated.map(({ id }) => id));
  const all = (await store.find('showing', { showingDayId: dayId })) as RatedShowing[];
  if (all.some((one) => one.role !== 'agent' && !ids.has(one.id) && hasSaid(one))) return nothing;

  const { text: words = '', hash: writtenFrom, at = '' } = day.bzRecap ?? {};
  const kept: DayRecap = { summary: words, summaryAt: words && at, summaryPending: false };
  const hash = _bzDayHash(rated);
  const service = app.use(ai);
  if ((words && writtenFrom === hash) || !service._aiReady()) return kept;
  if (!run.bake) return { ...kept, summaryPending: true };
  run.recaps = (run.recaps ?? 0) + 1;
  if (run.recaps > mostRecaps) return kept;

  const answer = await service
    ._aiGen({ ..._bzDayPrompt(day, rated), task: 'card_summary', tier: 'light', toOthers: true, maxTokens: 320 })
    .catch((error: unknown) => ({ ok: false as const, error: reasonOf(error) }));
  const summary = cleaned(answer.ok ? text(answer.text) : '');
  if (!summary) {
    app.log(`[buyer-zone] day recap: ${answer.ok ? 'empty answer' : answer.error || 'empty answer'}`);
    return kept;
  }
  const summaryAt = new Date(app.now()).toISOString();
  await store
    .patch('showing_day', dayId, { bzRecap: { text: summary, hash, at: summaryAt } }, { actor: 'system' })
    .catch((error: unknown) => app.log(`[buyer-zone] day recap not kept: ${reasonOf(error)}`));
  return { summary, summaryAt, summaryPending: false };
}

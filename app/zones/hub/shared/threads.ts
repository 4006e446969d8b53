import { viewerOf, type Act } from './acts.ts';
import type { ThreadEntry } from './room-inbox.ts';
import type { Zone } from './zone.ts';

export const longestAnswer = 2000;
const longestThread = 12;

type Answer = Omit<ThreadEntry, 'kind'>;
const oldestFirst = (a: Answer, b: Answer): number => Number(a.at > b.at) - Number(a.at < b.at);

/** The name that the reader gave, unless the page sent its word for one it can't name. */
export function authorOf(zone: Zone, { name = '', ref, email }: Act): string {
  const given = name.trim();
  return (given !== 'Prospect' && given) || viewerOf(zone, ref)?.name || email || given || 'Someone';
}

/** The answers to the question asked at `at`: the published ones, and those typed on the page. */
export function _riAnswersFor(zone: Zone, at: string): Answer[] {
  const entry = zone.content?.qa?.find((one) => one.at === at);
  const published = entry?.answers?.length ? entry.answers : entry?.a ? [{ a: entry.a, name: entry.name, at: '' }] : [];
  const answers: Answer[] = published.map((one) => ({
    text: one.a ?? '',
    who: one.name || 'You',
    at: one.at || entry?.answeredAt || at,
    to: at,
  }));
  for (const act of zone.activity ?? []) {
    const text = act?.kind === 'answer' && act.qid === at ? act.text?.trim() : '';
    // An answer given in the app may also stand in the activity.
    if (text && !answers.some((one) => one.text.trim().slice(0, longestAnswer) === text))
      answers.push({ text, who: authorOf(zone, act), at: act.at });
  }
  return answers.sort(oldestFirst);
}

/** The end of the conversation under a root question. */
export function _riThread(zone: Zone, rootAt: string): ThreadEntry[] {
  if (!rootAt) return [];
  return (zone.activity ?? [])
    .filter((act) => act?.kind === 'question' && (act.at === rootAt || act.parent === rootAt))
    .flatMap((act): ThreadEntry[] => [
      { kind: 'q', who: authorOf(zone, act), text: act.text ?? '', at: act.at },
      ..._riAnswersFor(zone, act.at).map((answer) => ({ kind: 'a' as const, ...answer })),
    ])
    .sort(oldestFirst)
    .slice(-longestThread);
}

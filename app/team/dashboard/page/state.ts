// What the manager looks at. It lives until the page is loaded again.
import { shortMoney } from '#book/records/shared/short-money.ts';
import { ranges, usualRange } from '../shared/windows.ts';
import type { Metric } from '../shared/reps.ts';
import type { ManagerAnswer, View } from '../shared/routes.ts';

export type Tab = 'reps' | 'forecast' | 'calls' | 'activity' | 'qbr';

export let _tdRange: string = usualRange;
export let _tdDays: number = ranges[usualRange].days;
export let _tdFrom = '';
export let _tdTo = '';
/** The display name of the one rep who is looked at; empty for all. */
export let _tdRep = '';
export let _tdTab: Tab = 'reps';
export let _tdCallGroup: 'account' | 'rep' = 'account';
export let _tdActMetric: Metric | '' = '';
export let _tdData: ManagerAnswer | null = null;
/** The scoreboard shows what closes deals, or what opens doors. */
export type Lens = 'closer' | 'opener';
export let lens: Lens = 'closer';

export interface State {
  range?: string;
  days?: number;
  from?: string;
  to?: string;
  rep?: string;
  tab?: Tab;
  callGroup?: 'account' | 'rep';
  metric?: Metric;
  data?: ManagerAnswer | null;
  lens?: Lens;
}
export function set(change: State): void {
  _tdRange = change.range ?? _tdRange;
  _tdDays = change.days ?? _tdDays;
  _tdFrom = change.from ?? _tdFrom;
  _tdTo = change.to ?? _tdTo;
  _tdRep = change.rep ?? _tdRep;
  _tdTab = change.tab ?? _tdTab;
  _tdCallGroup = change.callGroup ?? _tdCallGroup;
  _tdActMetric = change.metric ?? _tdActMetric;
  if (change.data !== undefined) _tdData = change.data;
  lens = change.lens ?? lens;
}

/** What is asked for a view; its text is also the key under which the view is kept. */
export function viewOf(metric?: string): View {
  return {
    range: _tdRange,
    days: _tdDays,
    ...(_tdRange === 'custom' && { from: _tdFrom, to: _tdTo }),
    ...(_tdRep && { rep: _tdRep }),
    ...(metric && { metric }),
  };
}
export function _tdViewQS(metric?: string): string {
  return Object.entries(viewOf(metric))
    .map(([key, value]) => `${key}=${encodeURIComponent(String(value))}`)
    .join('&');
}

export const _tdMoney = (amount: number): string => shortMoney(Math.round(amount)).replace('K', 'k');

const steps: [unit: Intl.RelativeTimeFormatUnit, ms: number][] = [
  ['day', 86_400_000],
  ['hour', 3_600_000],
  ['minute', 60_000],
];
const relative = new Intl.RelativeTimeFormat('en', { numeric: 'auto' });

/** How long ago something was: `3 days ago`. */
export function _tdAgo(at: number): string {
  const since = at - Date.now();
  const [unit, length] = steps.find(([, ms]) => Math.abs(since) >= ms) ?? steps.at(-1)!;
  return relative.format(Math.round(since / length), unit);
}

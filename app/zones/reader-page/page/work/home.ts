// The home page of a Work Zone, and the lists that stand beside it.
import { holds } from '#core/shared/searched.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import type { ListRow, OtherZones, Work, WorkTimeline, WorkUpdate } from '#zones/hub/shared/work.ts';
import { act, element, value } from '../base/act.ts';
import { busy } from '../base/controls.ts';
import {
  button,
  card,
  chip,
  dotted,
  figures,
  fold,
  input,
  line,
  noteLine,
  outLink,
  table,
  tally,
  type Content,
  type Markup,
} from '../base/markup.ts';
import { redraw } from '../base/state.ts';
import { isPrevious, tiles } from './account.ts';
import { wzRepBox, wzRepRows, type Rep } from './reps.ts';
import { accountLink, heldWork, moneyIfAny, wzFmtD, wzMoney, wzSend } from './send.ts';
import { ownDeals } from './suggestions.ts';
import { targetLists } from './targets.ts';
import { todosCard } from './todos.ts';

let sought = '';

export function wzFind(words: string): void {
  sought = words.trim();
  redraw();
}

function accountsCard({ accounts = [] }: Work): Markup {
  const found = accounts.filter(({ name }) => holds(name, sought));
  return card('Accounts', [
    (accounts.length > 12 || sought) && input('find', 'Find an account', { type: 'search', oninput: act('wzFind', value) }),
    !found.length && noteLine(accounts.length ? 'No account of that name.' : 'No accounts are shared here yet.'),
    tiles(
      'Current',
      found.filter((account) => !isPrevious(account)),
    ),
    tiles('Previous', found.filter(isPrevious)),
    targetLists(),
  ]);
}

/** A partner's page has no amounts, so the three figures about deals stay off it. */
function homeFigures({ accounts = [], lists = {}, week = [], lens, senders = [] }: Work): Html {
  const { pipeline = [], won = [] } = lists;
  const sum = (rows: ListRow[]): number => rows.reduce((total, { amount = 0 }) => total + amount, 0);
  // The lists are capped; the reps' own figures are not.
  const ofReps = (figure: 'pipeline' | 'openDeals' | 'wonAmount'): number =>
    senders.reduce((total, { kpis }) => total + (kpis?.[figure] ?? 0), 0);
  const deals: [Content, string][] = [
    [wzMoney(ofReps('pipeline') || sum(pipeline)), 'open pipeline'],
    tally(ofReps('openDeals') || pipeline.length, 'open deal'),
    [wzMoney(ofReps('wonAmount') || sum(won)), 'won'],
  ];
  return figures([
    tally(accounts.filter((account) => !isPrevious(account)).length, 'current account'),
    ...(lens === 'partner' ? [] : deals),
    tally(week.length, 'meeting this week', 'meetings this week'),
  ]);
}

function updateLine({ id, at, cid, account, text, on, by, detail = [] }: WorkUpdate): Html {
  const side = [dotted(by, wzFmtD(on || at)), ' ', button('Got it', act('wzAck', element, id))];
  return html`<div data-key="${id}">${line(dotted(account && html`<b>${accountLink(cid, account)}</b>`, text), side, detail.join('\n'))}</div>`;
}

export async function wzAck(pressed: HTMLButtonElement, id: string): Promise<void> {
  if (!(await busy(pressed, '', wzSend('wz_ack', { id })))) return;
  heldWork().updates = heldWork().updates?.filter((update) => update.id !== id);
  redraw();
}

function lanes({ from, back, ahead, lanes: all }: WorkTimeline): Content {
  const place = (day: number): string => `left:${(100 * day) / (back + ahead)}%`;
  const dayText = (day: number): string => wzFmtD(new Date(Date.parse(from) + day * 86_400_000).toJSON()?.slice(0, 10));
  const paces = { up: 'picking up', down: 'slowing', steady: 'steady', quiet: 'quiet' };
  const rows = all.map(({ cid, name, pace, quiet, ev }) => {
    const marks = ev.map(
      ([day, kind, count, label]) =>
        html`<i${attributes({ style: place(day), 'data-kind': kind, title: `${dayText(day)} · ${label || `${count} × ${kind}`}` })}></i>`,
    );
    const words = pace === 'quiet' && quiet > 0 ? `quiet for ${counted(quiet, 'day')}` : paces[pace];
    return html`<div class="zp-track"><span>${accountLink(cid, name)}</span><div><hr style="${place(back)}">${marks}</div>${chip(words, pace === 'up' ? 'good' : pace === 'steady' ? undefined : 'soon')}</div>`;
  });
  return rows.length > 0 && [html`<div>${rows}</div>`, noteLine(`${dayText(0)} to ${dayText(back + ahead)}; the line is today.`)];
}

function otherZones({ teams = [], customers = [] }: OtherZones): Content {
  const named = (name: string, url?: string): Html => html`<b>${url ? outLink(url, name) : name}</b>`;
  return [
    teams.map(({ name, url, people = 0, accounts = 0, shared = [] }) =>
      line(
        named(name, url),
        dotted(counted(people, 'person', 'people'), counted(accounts, 'account')),
        shared.length > 0 && `Also on your page: ${shared.join(', ')}`,
      ),
    ),
    customers.map(({ name, url }) => line(named(name, url), 'Customer zone')),
  ];
}

export function wzNudgeHtml({ visits = 0 }: Work): Markup {
  if (visits < 3) return '';
  return html`<div class="zp-nudge"><div><b>zovira</b><small>Quorvel.</small></div>
    <p>This page is written from a rep’s zovira. Your own accounts, your own pages for the people helping you — on your Mac, with your data on your disk.</p>
    ${outLink(`${location.origin}/download?src=workzone`, 'Get zovira', 'zp-button zp-main')}
  </div>`;
}

export function wzHome(work: Work, reps: readonly Rep[]): Content {
  const updates = (work.updates ?? []).toSorted((a, b) => b.at.localeCompare(a.at)).map(updateLine);
  return [
    homeFigures(work),
    reps.length > 0 &&
      (work.lens === 'manager' ? card('Reps', wzRepRows(reps)) : card('Shared by', html`<div class="zp-grid">${reps.map(wzRepBox)}</div>`)),
    card('What’s new', [updates.slice(0, 6), updates.length > 6 && fold(`Earlier (${updates.length - 6})`, updates.slice(6))]),
    todosCard(),
    accountsCard(work),
    card('Timeline', work.timeline && lanes(work.timeline)),
    card('Your other zones', otherZones(work.zones ?? {})),
    wzNudgeHtml(work),
  ];
}

export function dealLists({ lists = {} }: Work): Content {
  const link = ({ cid, account }: ListRow): Content => accountLink(cid, account);
  const closed = (rows: ListRow[] = []): Markup =>
    table(
      ['Account', 'Deal', 'Amount', 'Closed'],
      rows.map((row) => [link(row), row.deal, moneyIfAny(row.amount), wzFmtD(row.at)]),
    );
  const open = (lists.pipeline ?? []).map((row) => [link(row), row.deal, row.stage, moneyIfAny(row.amount), wzFmtD(row.closeDate)]);
  const byStatus = (title: string, rows: ListRow[] = []): Content =>
    rows.length > 0 &&
    fold(
      `${title} (${rows.length})`,
      rows.map((row) => line(link(row), row.note)),
    );
  return [
    card('Pipeline', table(['Account', 'Deal', 'Stage', 'Amount', 'Closes'], open) || noteLine('No open deals.')),
    card('Won', closed(lists.won)),
    card('Lost', closed(lists.lost)),
    card('Your own deals', ownDeals()),
    card('Accounts', [byStatus('Current', lists.current), byStatus('Previous', lists.previous)]),
  ];
}

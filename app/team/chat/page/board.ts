// The board of a Sales Room: who leads, how far the goals are, and what points earn.
import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, card, empty, figure, pill } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import type { Scorecard, Standing } from '#team/dashboard/shared/scorecard.ts';
import type { SharedRoom } from '#team/sharing/shared/share-routes.ts';
import { metricLabels, type Board, type MetricKey, type Reward } from '../shared/sales-room.ts';

const mostBars = 10;
const figures = new Intl.NumberFormat();
const nameOf = ({ name, email }: Partial<Scorecard>): string => name || email || '?';
const minutes = (count: number): string =>
  count < 60 ? `${Math.round(count)} min` : `${Math.floor(count / 60)} h ${Math.round(count % 60)} min`;
const share = (part: number, whole: number): number => (whole > 0 ? Math.round((part / whole) * 100) : 0);

const timeOf = (cards: readonly Scorecard[]): number => cards.reduce((sum, { metrics }) => sum + (metrics['minutesInApp'] ?? 0), 0);

function bar(percent: number, isDone: boolean): Html {
  return html`<span class="wr-bar ${isDone && 'done'}"><i style="width:${Math.min(100, percent)}%"></i></span>`;
}

/** The viewer's own picture lets them choose another. */
export function _wrAvatarHtml(of: Partial<Scorecard>, size: 20 | 28 | 44 = 28, clickable: boolean = false): Html {
  const picture = avatar({ name: nameOf(of), picture: of.avatar, size });
  if (!clickable) return picture;
  const own = {
    type: 'button',
    class: 'wr-own',
    title: 'Change your photo',
    'aria-label': 'Change your photo',
    onclick: call('_wrAvatarPick'),
  };
  return html`<button${attributes(own)}>${picture}</button>`;
}

/** What stands below a bar: little room, and yet two Annas are told apart. */
function shortNames(members: readonly Scorecard[]): string[] {
  const first = members.map((member) => firstNameOf(member.name) || nameOf(member).split('@')[0]!);
  return first.map((name, at) => {
    const [initial] = first.indexOf(name) === first.lastIndexOf(name) ? '' : splitName(members[at]!.name).last;
    return initial ? `${name} ${initial}.` : name;
  });
}

export function _wrPointsChart(cards: readonly Scorecard[]): Html | '' {
  if (!cards.length) return '';
  const shown = cards.slice(0, mostBars);
  const names = shortNames(shown);
  const most = Math.max(1, ...shown.map(({ points }) => points));
  const one = (member: Scorecard, at: number): Html => {
    const height = Math.max(2, Math.round((member.points / most) * 100));
    return html`<div class="wr-col ${at === 0 && 'leads'}" title="${nameOf(member)} — ${figures.format(member.points)} pts"><span class="num">${figures.format(member.points)}</span><i style="--share:${height}"></i><span class="cut">${names[at]}</span></div>`;
  };
  return card({ title: 'Points by member', body: html`<div class="wr-chart">${shown.map(one)}</div>` });
}

export function _wrGoalsSection(room: SharedRoom, totals: Readonly<Record<string, number>>, iManage: boolean): Html | '' {
  const goals = Object.entries(room.goals ?? {}).filter((goal): goal is [string, number] => (goal[1] ?? 0) > 0);
  const edit = (label: string): Html => button({ label, small: true, press: call('_wrSettingsOpen', room.id) });
  if (!goals.length) {
    if (!iManage) return '';
    return card({ title: '🎯 Team goals', body: empty({ text: 'Set team goals to track % progress', action: edit('Set goals') }) });
  }
  const one = ([key, target]: [string, number]): Html => {
    const { icon = '', label = key } = metricLabels[key as MetricKey] ?? {};
    const total = totals[key] ?? 0;
    const percent = Math.min(100, share(total, target));
    const write = (count: number): string => (key === 'minutesInApp' ? minutes(count) : figures.format(count));
    return html`<div class="wr-line"><span>${icon} ${label}</span><span class="num ${percent >= 100 ? 'ok' : 'muted'}">${write(total)} / ${write(target)} · ${percent}%</span>${bar(percent, percent >= 100)}</div>`;
  };
  return card({ title: '🎯 Team goals', ...(iManage && { actions: edit('Edit') }), body: html`${goals.map(one)}` });
}

export function _wrRevenueChart(cards: readonly Scorecard[], { quotaQ = {}, quotaA = {} }: SharedRoom): Html | '' {
  const rows = cards.flatMap((member) => {
    const email = member.email.toLowerCase();
    const [quarter, year] = [quotaQ[email] ?? 0, quotaA[email] ?? 0];
    return quarter > 0 || year > 0 ? [{ member, quarter, year }] : [];
  });
  if (!rows.length) return '';
  const one = ({ member, quarter, year }: (typeof rows)[number]): Html => {
    const { revenueQTD = 0, revenueYTD = 0 } = member.metrics;
    const percent = Math.min(100, share(revenueQTD, quarter));
    const isMet = quarter > 0 && revenueQTD >= quarter;
    const against = quarter > 0 && ` / ${shortMoney(quarter)} · ${percent}%`;
    const annual =
      year > 0 && html`<span class="hint">Annual: ${shortMoney(revenueYTD)} / ${shortMoney(year)} · ${share(revenueYTD, year)}%</span>`;
    return html`<div class="wr-line"><span class="cut">${nameOf(member)}</span><span class="num ${isMet ? 'ok' : 'muted'}">${shortMoney(revenueQTD)}${against}</span>${bar(percent, isMet)}${annual}</div>`;
  };
  return card({ title: '💵 $ closed vs quota · this quarter', body: html`${rows.map(one)}` });
}

export function _wrRewardsSection({ rewards = [] }: SharedRoom, myCard: Partial<Scorecard> | undefined): Html | '' {
  if (!rewards.length) return '';
  const points = myCard?.points ?? 0;
  const next = rewards.find(({ threshold }) => threshold > points);
  const one = ({ threshold, reward }: Reward): Html => {
    const isEarned = points >= threshold;
    return html`<div class="wr-line"><span>${isEarned ? '✅' : '🔒'} ${reward} ${isEarned && pill('EARNED', 'green')}</span><span class="num muted">${figures.format(threshold)} pts</span></div>`;
  };
  const ahead = next
    ? html`<p class="wr-next">You’re ${figures.format(next.threshold - points)} pts from “${next.reward}”</p>`
    : html`<p class="wr-next ok">You’ve earned every reward 🎉</p>`;
  return card({ title: '🎁 Rewards', body: html`${rewards.map(one)}${ahead}` });
}

/** The members by points; the first and the last bear the names that the room has for them. */
function ranking({ room, leaderboard, me }: Board): Html {
  const { cards, totalPoints } = leaderboard;
  const last = cards.length - 1;
  const one = (member: Standing, at: number): Html => {
    const title = member.awaited ? '' : at === 0 ? room.winnerLabel : at === last && last > 0 ? room.loserLabel : '';
    const { dealsWon = 0, meetingsHeld = 0, callsMade = 0 } = member.metrics;
    const done = `${dealsWon} won · ${counted(meetingsHeld, 'meeting')} · ${counted(callsMade, 'call')}`;
    return html`<div class="li"><span class="num wr-place">${at + 1}</span>${_wrAvatarHtml(member, 28, member.email === me)}<span class="two">
      <span><span class="cut">${nameOf(member)}</span>${title && pill(title, at === 0 ? 'amber' : 'muted')}${figure(`${figures.format(member.points)} pts`)}</span>
      <span>${member.awaited ? 'No numbers from this quarter yet' : done}</span></span></div>`;
  };
  const none = empty({ text: 'Nobody’s numbers are here yet. They come as each member’s zovira reports them.' });
  return card({
    title: 'Leaderboard',
    actions: figure(`${figures.format(totalPoints)} pts`, 'muted'),
    body: cards.length ? html`${cards.map(one)}` : none,
  });
}

/** `planned` is what stands on the viewer's own list today. */
export function boardHtml(board: Board, planned: number): Html {
  const { room, leaderboard, iManage, me } = board;
  const mine = leaderboard.cards.find(({ email }) => email === me);
  return html`<p class="wr-today muted">${planned ? `${planned} on your own list today` : ''}</p>
    ${ranking(board)}${_wrPointsChart(leaderboard.cards)}${_wrGoalsSection(room, { ...leaderboard.totals, minutesInApp: timeOf(leaderboard.cards) }, iManage)}
    ${_wrRevenueChart(leaderboard.cards, room)}${_wrRewardsSection(room, mine)}`;
}

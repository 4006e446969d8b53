import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, pageHead, partHead, select, tryAgain, type Choice } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';
import { sourceWords } from '#book/records/shared/cell-value.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Tile, Tone } from '#insight/charts/shared/charts.ts';
import {
  bucketDays,
  type Deliverability,
  type DnsCheck,
  type Group,
  type LeadFunnel,
  type PipelineAnalytics,
  type SendAnalytics,
} from '../../shared/analysis.ts';
import { _epTable, _rzCol, drawReplyFactors, drawSequences } from './report.ts';
import { count, fine, money, page, percent } from './state.ts';

const windows: [days: number, label: string][] = [
  [30, '30d'],
  [90, '90d'],
  [180, '180d'],
  [365, '365d'],
  [3650, 'All time'],
];
export const isAllTime = (days: number): boolean => days >= 3650;

export function drawHead({
  window: { days: shown, sends, from },
  seqNames,
  acctNames,
}: Pick<SendAnalytics, 'window' | 'seqNames' | 'acctNames'>): Html {
  const kinds: Choice[] = [
    { value: 'all', label: 'All sends' },
    { value: '__seq__', label: 'Sequence sends only' },
    { value: '__none__', label: 'One-off sends only' },
  ];
  // What was chosen stays on offer where the time that is shown knows no send of it.
  const named = new Set([...seqNames, ...(kinds.some(({ value: kind }) => kind === page._epSeq) ? [] : [page._epSeq])]);
  const scopes = [...kinds, ...[...named].map((name) => ({ value: name, label: name }))];
  const accounts = [...new Set([...acctNames, ...(page._epAcct === 'all' ? [] : [page._epAcct])])];
  const about = `${isAllTime(shown) ? 'All time' : `Last ${shown} days`} · ${counted(sends, 'tracked send')}${from && ` since ${nearDay(from)}`}`;
  return html`${pageHead({ title: 'Analysis' })}
    <p class="zva-about">${about}</p>
    <div class="zva-bar">
      ${windows.map(([days, label]) => button({ label, small: true, on: days === page._epDays, press: call('_epLoad', days) }))}
      ${select({ label: 'Scope', value: page._epSeq, choices: scopes, change: call('_epSetSeq', value), more: { title: 'Scope every number on this page to one slice of your sends', class: page._epSeq === 'all' ? '' : 'zva-on' } })}
      ${
        accounts.length > 0 &&
        select({
          label: 'Account',
          value: page._epAcct,
          choices: [{ value: 'all', label: 'All accounts' }, ...accounts.map((one) => ({ value: one, label: one }))],
          change: call('_epSetAcct', value),
          more: { title: 'Only sends from this mailbox — mail tracked before per-account stamping shows under All accounts' },
        })
      }
      ${button({ label: 'Sync', icon: 'refresh', small: true, press: call('_epSync', element), more: { title: 'Pull the latest opens and clicks' } })}
    </div>`;
}

const from = (rate: number, good: number, warn: number): Tone => (rate >= good ? 'good' : rate >= warn ? 'warn' : 'bad');
const upTo = (rate: number, good: number, warn: number): Tone => (rate <= good ? 'good' : rate <= warn ? 'warn' : 'bad');

export function mailTiles({ totals, window: { days } }: SendAnalytics, sending: Deliverability['sending'] | undefined): Tile[] {
  const some = totals.n > 0;
  const sent = (sending?.sends ?? 0) > 0;
  const { bounced = 0, bounceRate = 0, undeliverableContacts = 0, neverEngaged = 0, neverEngagedShare = 0, sends = 0 } = sending ?? {};
  const tone = (of: boolean, value: Tone): { tone?: Tone } => (of ? { tone: value } : {});
  // These two always look at the last month, whatever the others show.
  const month = sent && days !== 30 && { rate: '30 days' };
  return [
    { label: 'Tracked sends', value: count(totals.n), sub: isAllTime(days) ? 'all time' : `last ${days} days` },
    {
      label: 'Open rate',
      value: percent(totals.openRate),
      sub: `${count(totals.opens)} opened${totals.suspectOpens ? ` · ${totals.suspectOpens} look like scanners` : ''}`,
      ...tone(some, from(totals.openRate, 0.35, 0.2)),
    },
    {
      label: 'Click rate',
      value: percent(totals.clickRate),
      sub: `${count(totals.clicks)} clicked`,
      ...tone(some, from(totals.clickRate, 0.05, 0.02)),
    },
    {
      label: 'Reply rate',
      value: percent(totals.replyRate),
      sub: `${count(totals.replies)} replied`,
      ...tone(some, from(totals.replyRate, 0.05, 0.02)),
    },
    {
      label: 'Bounce rate',
      value: sent ? fine(bounceRate) : '—',
      ...month,
      sub: sent ? `${bounced} bounced${undeliverableContacts ? ` · ${undeliverableContacts} undeliverable` : ''}` : 'last 30 days',
      ...tone(sent, upTo(bounceRate, 0.02, 0.05)),
    },
    {
      label: 'Never engaged',
      value: sent ? percent(neverEngagedShare) : '—',
      ...month,
      sub: sent ? `${neverEngaged} of ${sends} never opened or clicked` : '',
      ...tone(sent, upTo(neverEngagedShare, 0.4, 0.6)),
    },
  ];
}

export function dealTiles({ totals }: PipelineAnalytics): Tile[] {
  const { open, openValue, won, wonValue, lost, winRate, avgCycleDays, medianCycleDays } = totals;
  const closed = won + lost > 0;
  return [
    { label: 'Open pipeline', value: money(openValue), sub: counted(open, 'open deal') },
    { label: 'Won', value: money(wonValue), sub: `${won} won · ${lost} lost`, ...(closed && { tone: 'good' as const }) },
    {
      label: 'Win rate',
      value: closed ? `${Math.round(winRate)}%` : '—',
      sub: 'of closed deals',
      ...(closed && { tone: from(winRate, 50, 30) }),
    },
    {
      label: 'Sales cycle',
      value: avgCycleDays === null ? '—' : `${Math.round(avgCycleDays)}d`,
      sub:
        medianCycleDays === null
          ? closed
            ? 'no won deal tells its start'
            : 'no closed deals yet'
          : `median ${Math.round(medianCycleDays)}d`,
    },
  ];
}

const titled = (title: string, note: string, body: Html): Html =>
  card({ title, body: html`<div class="zva-body">${note && html`<p class="zva-note">${note}</p>`}${body}</div>` });

const levels = { green: 'Good', amber: 'Watch', red: 'Fix', info: 'Info' } as const;
/** A tag of one check: its name, and how it stands. */
export function _dlvChip(level: string, label: string): Html {
  const known = Object.hasOwn(levels, level) ? (level as keyof typeof levels) : 'info';
  return html`<span class="dlv-chip ${known}">${label} · ${levels[known]}</span>`;
}

export function drawHealth(mail: Deliverability | undefined): Html {
  if (!mail)
    return html`<div id="dlvMount"><p>${page._dlvBusy ? 'Checking inbox health — DNS records, 30 days of sends, content…' : 'Inbox health could not be checked.'}</p></div>`;
  const { dns, findings, sending } = mail;
  const row = (name: string, check: DnsCheck | null | undefined, found: string, missing: string, ifMissing = 'red'): Html | false =>
    check
      ? html`<p>${_dlvChip(check.ok ? 'green' : check.unknown ? 'info' : ifMissing, name)} ${check.ok ? found : check.unknown ? 'could not be looked up just now' : missing}</p>`
      : false;
  const policy = dns?.dmarc?.policy;
  const records = dns
    ? dns.freebie
      ? html`<p>${_dlvChip('green', 'Domain')} ${dns.domain} looks after its own records.</p>`
      : html`${row('MX', dns.mx, dns.mx?.hosts[0] ?? '', `${dns.domain} names no mail host`)}
          ${row('SPF', dns.spf, 'tells who may send for you', 'add an SPF record: without it many inboxes distrust the mail')}
          ${row('DKIM', dns.dkim, `signed (${dns.dkim?.found.join(', ')})`, 'no key was found under the usual names', 'amber')}
          ${row('DMARC', dns.dmarc, policy === 'none' ? 'is there, and only watches' : `policy ${policy}`, 'add a DMARC record')}`
    : html`<p>Connect a mailbox to check its domain.</p>`;
  const worst = sending.domains.filter(({ sends, opens }) => sends >= 10 && opens === 0);
  return html`<div id="dlvMount">${records}
    ${
      worst.length > 0 &&
      html`<p>${_dlvChip('amber', 'Domains')} nobody at ${worst
        .map(({ domain }) => domain)
        .slice(0, 3)
        .join(', ')} opened anything</p>`
    }
    ${findings.slice(0, 6).map(({ where, level, issue, detail }) => html`<p title="${detail}">${_dlvChip(level === 'warn' ? 'amber' : 'info', issue)} ${where}</p>`)}
  </div>`;
}

const hour = (at: number): string => `${at % 12 || 12}${at < 12 ? 'a' : 'p'}`;
const weekdays = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];

function ranked(groups: readonly Group[], none: string): Html {
  const rows = groups.slice(0, 8).map(({ label, n, openRate, replyRate, clickRate, clicks, opens, replies }) => ({
    label,
    sub: `${n} sent · ${percent(openRate)} open · ${percent(replyRate)} reply`,
    value: clickRate,
    tip: `Clicks: ${clicks} · opens: ${opens} · replies: ${replies}`,
  }));
  return on.zvChart.bars(rows, { most: 1, none });
}

function drawClickFactors({ factors }: SendAnalytics): Html {
  const rows = factors.filter(({ withN, withoutN }) => withN >= 3 && withoutN >= 3);
  if (!rows.length) return html`<p>Needs a few sends with and without each trait before it can say.</p>`;
  const lift = (of: number): Html =>
    Number.isFinite(of)
      ? html`<td class="${of > 0 ? 'ep-up' : of < 0 ? 'ep-down' : ''}">${of >= 0 ? '+' : ''}${Math.round(of * 100)}%</td>`
      : html`<td>—</td>`;
  return html`<table class="ep-table"><thead><tr><th>Factor</th><th>With</th><th>Without</th><th>Lift (clicks)</th></tr></thead><tbody>
    ${rows.map(
      ({ label, clickSignificant, withClick, withN, withoutClick, withoutN, clickLift }) =>
        html`<tr><td>${label}${clickSignificant && html` <small class="ep-up">✓ significant</small>`}</td><td>${percent(withClick)} of ${withN}</td><td>${percent(withoutClick)} of ${withoutN}</td>${lift(clickLift)}</tr>`,
    )}</tbody></table>`;
}

export function drawMail(sends: SendAnalytics): Html {
  const { series, hours, dows, subjects, templatePerformance } = sends;
  const biggest = series.reduce((most, one) => (one.n > most.n ? one : most), { n: 0, at: '' });
  const unit = ({ 1: 'day', 7: 'week', 30: 'month' } as const)[bucketDays(sends.window.days)];
  const when = `${unit === 'day' ? 'on' : 'from'} ${nearDay(biggest.at)}`;
  const twice = (groups: readonly Group[]): Group[] => groups.filter(({ n }) => n >= 2);
  const last = series.slice(-60);
  const activity = on.zvChart.series(
    last.map(({ at }) => nearDay(at)),
    { label: 'Sends', values: last.map(({ n }) => n) },
    [
      { label: 'Opens', values: last.map(({ opens }) => opens) },
      { label: 'Clicks', values: last.map(({ clicks }) => clicks) },
    ],
  );
  return html`${partHead({ title: 'Email' })}<div id="zvaKpiMail" class="zva-tiles"></div>
    ${titled(`Activity, ${unit} by ${unit}`, `sends as columns; opens and clicks as lines${biggest.n ? ` · biggest ${unit} ${biggest.n} ${when}` : ''}`, activity)}
    <div class="zva-pair three">
      ${titled('Inbox health', '', drawHealth(page._dlvData))}
      ${titled('Best hour to send', 'open rate by the hour you sent; the darkest bar is the best with enough sends', on.zvChart.rateColumns(hours.map(({ hour: at, n, openRate }) => ({ label: hour(at), rate: openRate, n }))))}
      ${titled('Best day to send', 'open rate by weekday', on.zvChart.rateColumns(dows.map(({ dow, n, openRate }) => ({ label: weekdays[dow]!, rate: openRate, n }))))}
    </div>
    ${partHead({ title: 'What works' })}
    <div class="zva-pair">
      ${titled(
        'Subject lines',
        'by click rate; sent at least twice',
        ranked(
          twice(subjects).toSorted((a, b) => b.clickScore - a.clickScore || b.openRate - a.openRate),
          'No subject has gone out twice yet.',
        ),
      )}
      ${titled(
        'Templates',
        'by click rate; sent at least twice',
        ranked(
          twice(templatePerformance).toSorted((a, b) => b.n - a.n),
          'No template has gone out twice yet.',
        ),
      )}
    </div>
    ${titled('What moves the click rate', 'subject-line traits, with vs without', drawClickFactors(sends))}
    ${_zvAbCard(sends)}${_epTrendChart(series)}
    <div class="zva-pair">${drawSequences(sends.sequences)}${drawReplyFactors(sends.factors)}</div>
    ${_epTable('Opening words', 'The first word that you chose for the subject.', sends.openings, 'Word')}`;
}

/** How many got an answer, through time. */
function _epTrendChart(buckets: SendAnalytics['series']): Html {
  if (buckets.length < 2) return html``;
  const chart = on.zvChart.series(
    buckets.map(({ at }) => nearDay(at)),
    { label: 'Tracked sends', values: buckets.map(({ n }) => n) },
    [{ label: 'Reply rate', values: buckets.map(({ replyRate }) => replyRate), isRate: true }],
  );
  return titled('Trend', 'Bars = tracked sends per period · line = reply rate. Hover any bar or point for the numbers.', chart);
}

/** The running A/B tests; another feature may draw them. */
function _zvAbCard({ abTests }: SendAnalytics): Html {
  if (!abTests.length) return html``;
  const test = ({ seqName, step, arms, verdict }: SendAnalytics['abTests'][number]): Html =>
    html`<div class="zva-test"><b>${seqName}, step ${step}</b>
      ${on.zvChart.bars(
        arms.map(({ key, name, subject, n, openRate, clickRate, replyRate }) => ({
          label: `${key}: ${subject || name}`,
          sub: `${n} sent · ${percent(clickRate)} click · ${percent(replyRate)} reply`,
          value: openRate,
        })),
        { most: 1 },
      )}
      ${verdict && html`<p>${verdict.text}</p>`}</div>`;
  return titled('A/B tests', 'open rate of each version', html`${abTests.slice(0, 6).map(test)}`);
}

export function _epPipelineSection({ velocity, competition, byPartner }: PipelineAnalytics): Html {
  const { contested, uncontested, byCompetitor } = competition;
  const closed = ({ won, lost }: { won: number; lost: number }): boolean => won + lost > 0;
  const deals = (n: number): string => counted(n, 'deal');
  const figure = (label: string, of: typeof contested): Html =>
    html`<div><b>${closed(of) ? `${Math.round(of.winRate)}%` : '—'}</b><span>${label}</span><small>${deals(of.deals)} · ${of.won} won</small></div>`;
  const stages = velocity
    .filter(({ n }) => n > 0)
    .map(({ stage, n, avgDays, medianDays }) => ({
      label: stage,
      sub: deals(n),
      value: avgDays,
      text: `${avgDays.toFixed(1)}d`,
      tip: `median ${medianDays.toFixed(1)}d`,
    }));
  const rivals = byCompetitor.slice(0, 6).map((one) => ({
    label: one.name,
    sub: deals(one.deals),
    value: closed(one) ? one.winRate / 100 : 0,
    text: closed(one) ? `${Math.round(one.winRate)}%` : '—',
    tip: `${one.won} won · ${one.lost} lost`,
  }));
  const partners = byPartner.slice(0, 6).map(({ partner, deals: n, wonValue }) => ({
    label: partner,
    sub: `${deals(n)} · ${money(wonValue)} won`,
    value: wonValue,
    text: money(wonValue),
  }));
  return html`${partHead({ title: 'Pipeline' })}<div id="zvaKpiDeals" class="zva-tiles"></div>
    <div class="zva-pair">
      ${titled('Stage funnel', 'deals that reached each stage', html`<div id="zvaFunnel"></div>`)}
      ${titled('Time in stage', 'average days before a deal moved on', on.zvChart.bars(stages, { none: 'No stage moves yet.' }))}
      ${titled('Win rate against competitors', '', html`<div class="zva-figures">${figure('Contested', contested)}${figure('No competitor named', uncontested)}</div>${rivals.length > 0 && on.zvChart.bars(rivals, { most: 1 })}`)}
      ${titled('Partners', 'won value by partner', on.zvChart.bars(partners, { none: 'No partner on a deal yet.' }))}
    </div>
    ${page._retroData && (page._retroData.won.length > 0 || page._retroData.lost.length > 0) && titled('Why deals closed', 'in the sellers’ own words', html`<div class="zva-pair">${_rzCol('Won', 'var(--green)', page._retroData.won)}${_rzCol('Lost', 'var(--red)', page._retroData.lost)}</div>`)}`;
}

export function _epLeadFunnelSection({ totals, rates, avgDays, bySource }: LeadFunnel): Html {
  const figure = (label: string, rate: number | null, days: number | null, words: string): Html =>
    html`<div><b>${rate === null ? '—' : `${rate}%`}</b><span>${label}</span><small>${days === null ? '' : `${days} ${words}`}</small></div>`;
  const sources = bySource.slice(0, 6).map(({ source, lead, converted, won }) => ({
    label: capital(sourceWords(source)) || '(no source)',
    sub: `${converted} converted · ${won} won`,
    value: lead,
  }));
  return html`${partHead({ title: 'Leads' })}
    <div class="zva-pair">
      ${titled(
        'Lead funnel',
        counted(totals.leads, 'lead'),
        html`<div id="zvaLeadFunnel"></div><div class="zva-figures">
          ${figure('Lead → contact', rates.convert, avgDays.leadToConvert, 'days on average')}${figure('→ deal', rates.toOpp, avgDays.convertToOpp, 'days')}${figure('→ won', rates.toClose, avgDays.oppToClose, 'days')}
        </div>`,
      )}
      ${titled('Where leads come from', 'leads by source', on.zvChart.bars(sources, { none: 'No leads with a source yet.' }))}
    </div>`;
}

const advice = html`Turn on <b>Track opens & clicks</b> in Settings and send a few emails.`;

export function drawNothing(): Html {
  return html`${pageHead({ title: 'Analysis' })}${page.trouble ? empty({ text: page.trouble, alert: true, action: tryAgain(call('_epLoad')) }) : empty({ text: html`<span>No tracking data yet. ${advice}</span>` })}`;
}

/** In place of the mail's part: deals and leads are there without a tracked mail. */
export function drawNoMail(): Html {
  const none = isAllTime(page._epDays) ? 'No tracking data yet.' : 'No tracked sends in this time.';
  return html`${partHead({ title: 'Email' })}${empty({ text: html`<span>${none} ${advice}</span>` })}`;
}

export const skeleton = (): Html =>
  html`${pageHead({ title: 'Analysis' })}<p class="zva-about">Reading your sends</p>${partHead({ title: 'Email' })}${titled('Counting sends, opens, clicks and replies…', '', html``)}`;

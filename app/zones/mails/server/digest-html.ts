// The daily digest in its two forms.
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { xmlText as e } from '#core/shared/xml-text.ts';
import { boxed, capitals, mailButton, mailPage, makersSite, muted, serviceLine, table } from '../shared/markup.ts';

/** All acts of one kind and label. */
export interface Deed {
  kind: string;
  /** What they did, where the kind alone does not tell it. */
  did?: string;
  lbl?: string;
  at?: string;
  n?: number;
}
export interface DigestPerson {
  name: string;
  inviteOpenedAt?: string;
  inviteClickedAt?: string;
  actions: Deed[];
  visits?: number;
  mins?: number;
  lastAt?: string;
}
export interface DigestZone {
  lead: string;
  sub?: string;
  url?: string;
  /** A notice, in each form. */
  expHtml?: string;
  expText?: string;
  people: DigestPerson[];
  hot?: Deed[];
  totalMin?: number;
  peopleCount?: number;
  /** Who was invited and never opened their own link. */
  never?: string[];
}
export interface Digest {
  zones: DigestZone[];
  sinceText: string;
  hour?: number;
  forOwner: boolean;
  automations?: { runs: number; byRule: Record<string, number> };
  downloadUrl?: string;
}
interface Both {
  html: string;
  text: string;
}

const verbs = new Map(
  Object.entries({
    doc: 'Opened',
    media: 'Played',
    click: 'Clicked',
    download: 'Downloaded',
    question: 'Asked',
    answer: 'Answered',
    comment: 'Commented',
    note: 'Left a note',
    request: 'Requested',
    form: 'Sent the form',
    task: 'Updated the step',
    quote: 'Sent numbers for a quote',
    ping: 'Pinged you',
    drop: 'Added a file',
    intake: 'Filled in the intake',
    series_sent: 'Was sent the email',
    series_open: 'Opened the email',
    series_click: 'Clicked through from the email',
  }),
);
export const attentionVerbs: ReadonlyMap<string, string> = new Map(
  Object.entries({ tab: 'read', doc: 'opened', media: 'played', download: 'downloaded', click: 'clicked' }),
);
const quiet = 'Quiet since the last summary.';

const shortTime = { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const;
const timeText = (at: string): string => new Date(at).toLocaleString('en-US', shortTime);
/** Heads the mail with the zone that all its times are in, as colleagues and partners may be elsewhere. */
export const timeInZone = (at: string): string => new Date(at).toLocaleString('en-US', { ...shortTime, timeZoneName: 'short' });
/** On one line, however many the reader wrote. */
function clipped(text: string, most: number): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > most ? `${line.slice(0, most - 1)}…` : line;
}

/** Parts that read alike in both forms are given as plain text. */
function joined(parts: (Both | string)[]): Both {
  return {
    html: parts.map((part) => (typeof part === 'string' ? e(part) : part.html)).join(''),
    text: parts.map((part) => (typeof part === 'string' ? part : part.text)).join(''),
  };
}
const between = (parts: Both[], mark: Both | string): Both => joined(parts.flatMap((part, at) => (at ? [mark, part] : [part])));
const bold = (text: string): Both => ({ html: `<b>${e(text)}</b>`, text });
const quoted = (text: string): Both => ({ html: `“<b>${e(text)}</b>”`, text: `"${text}"` });
const times = (count = 1): Both | string => (count > 1 ? { html: ` ${count}×`, text: ` ${count}x` } : '');
const when = (at = ''): Both | string =>
  at && { html: ` <span style="font-size:12px;${muted}">${timeText(at)}</span>`, text: ` (${timeText(at)})` };

function tabsBullet(tabs: Deed[]): Both {
  const names = tabs.map(({ lbl = '' }) => clipped(lbl, 40));
  const [first = ''] = names;
  const what =
    names.length > 1
      ? [`Read ${counted(names.length, 'tab')}`, { html: ' — ', text: ': ' }, between(names.map(bold), ', ')]
      : ['Read the tab ', { ...bold(first), text: `"${first}"` }, times(tabs[0]?.n)];
  return joined([...what, when(tabs.at(-1)?.at)]);
}

export function personBullets({ inviteOpenedAt, inviteClickedAt, actions }: DigestPerson): Both[] {
  const oldestFirst = actions.toSorted((a, b) => (a.at ?? '').localeCompare(b.at ?? ''));
  const { tabs, others = [] } = Object.groupBy(oldestFirst, ({ kind }) => (kind === 'tab' ? 'tabs' : 'others'));
  return [
    ...(inviteOpenedAt ? [joined(['Opened the invite', when(inviteOpenedAt)])] : []),
    ...(inviteClickedAt ? [joined(['Clicked through from the invite', when(inviteClickedAt)])] : []),
    ...(tabs ? [tabsBullet(tabs)] : []),
    ...others.map(({ kind, did, lbl, n, at }) =>
      joined([capital(did ?? '') || verbs.get(kind) || capital(kind), ...(lbl ? [' ', quoted(clipped(lbl, 72))] : []), times(n), when(at)]),
    ),
  ];
}

export function personMeta({ visits, mins, lastAt, inviteOpenedAt, inviteClickedAt, actions }: DigestPerson): string {
  const parts = [
    visits && `visited ${visits > 1 ? `${visits}×` : 'once'}`,
    mins && `≈${mins} min in the zone`,
    lastAt && `last seen ${timeText(lastAt)}`,
  ];
  return (
    parts.filter(Boolean).join(' · ') || ((inviteOpenedAt || inviteClickedAt) && !actions.length ? 'has not visited the zone yet' : '')
  );
}

export function personHtml(person: DigestPerson): string {
  const meta = phrase(`<span style="font-size:13px;${muted}"> · `, e(personMeta(person)), '</span>');
  const bullets = personBullets(person).map(({ html }) => `<li>${html}</li>`);
  return `<div style="margin:6px 0;${boxed}"><b>${e(person.name)}</b>${meta}${phrase('<ul style="margin:6px 0 0;padding-left:18px">', bullets.join(''), '</ul>')}</div>`;
}

export function glanceRows({ hot = [], totalMin = 0, peopleCount = 0, never = [] }: DigestZone): (Both & { key: string })[] {
  const attention = hot
    .slice(0, 4)
    .map(({ lbl = '', kind, n }) => joined([quoted(clipped(lbl, 40)), ` ${attentionVerbs.get(kind) ?? 'clicked'}`, times(n)]));
  const names = never.slice(0, 6).join(', ') + (never.length > 6 ? ` and ${never.length - 6} more` : '');
  const absent = joined([bold(names), { html: ' — ', text: ' - ' }, 'invited, never opened their own link']);
  return [
    hot.length > 0 && { key: 'Got attention', ...between(attention, { html: ' · ', text: ', ' }) },
    totalMin >= 1 && {
      key: 'Reading time',
      ...joined([bold(String(totalMin)), ` min all-time, across ${counted(peopleCount, 'person', 'people')}`]),
    },
    never.length > 0 && { key: 'Not opened yet', ...absent, html: `<span style="color:#b45309">${absent.html}</span>` },
  ].filter((row) => row !== false);
}

export function zoneSection(zone: DigestZone): string {
  const { lead, sub = '', url, expHtml = '' } = zone;
  const heading = (words: string): string => `<div style="margin:14px 0 4px;${capitals}">${words}</div>`;
  const name = url ? `<a href="${e(url)}" style="color:inherit;text-decoration:none">${e(lead)}</a>` : e(lead);
  const head = [
    `<td><b style="font-size:18px">${name}</b>${phrase(`<div style="font-size:13px;${muted}">`, e(sub), '</div>')}</td>`,
    url ? `<td align="right">${mailButton('Open the zone →', url)}</td>` : '',
  ];
  const people = zone.people.toSorted((a, b) => b.actions.length - a.actions.length || (b.lastAt ?? '').localeCompare(a.lastAt ?? ''));
  const glance = glanceRows(zone).map(({ key, html }) => [
    `<td valign="top" style="padding:6px 12px;white-space:nowrap;${muted}">${key}</td>`,
    `<td style="padding:6px 12px 6px 0">${html}</td>`,
  ]);
  return [
    table([head], 'width:100%;margin-top:24px;padding-top:16px;border-top:1px solid #101828'),
    expHtml,
    people.length ? heading('Who did what') + people.map(personHtml).join('') : `<p style="${muted}">${quiet}</p>`,
    glance.length ? heading('At a glance') + table(glance, 'width:100%;font-size:13px;background:#f6f7f9;border-radius:10px') : '',
  ].join('');
}

export function zoneText(zone: DigestZone): string {
  const { lead, sub, url, expText, people } = zone;
  return [
    `${lead || 'Zone'}${phrase(' - ', sub)}${phrase('  ', url)}`,
    ...(expText ? [`  ${expText}`] : []),
    ...people.flatMap((person) => [
      `  ${person.name}${phrase(' (', personMeta(person), ')')}`,
      ...personBullets(person).map(({ text }) => `    - ${text}`),
    ]),
    ...(people.length ? [] : [`  ${quiet}`]),
    ...glanceRows(zone).map(({ key, text }) => `  ${key}: ${text}`),
  ].join('\n');
}

export function automationsHtml(automations: Digest['automations']): string {
  if (!automations?.runs) return '';
  const names = Object.entries(automations.byRule).map(([name, count]) => e(name) + (count > 1 ? ` ×${count}` : ''));
  return `<div style="margin-top:24px;${boxed}">⚡ <b>Automations:</b> ${counted(automations.runs, 'run')} — ${names.join(' · ')}</div>`;
}

function wordsOf({ zones, sinceText, hour, downloadUrl }: Digest): Record<'since' | 'counts' | 'open' | 'offer' | 'download', string> {
  const people = zones.flatMap((zone) => zone.people);
  const actions = people.flatMap((person) => person.actions).reduce((sum, { n = 1 }) => sum + n, 0);
  return {
    since: `Since ${sinceText}${phrase(' - sent daily at ', hour, ':00 on active days')}`,
    counts: `${zones.length} zone(s) active - ${people.length} people engaged - ${actions} actions`,
    open: 'Open zovira -> Shares -> Zones for the full picture and to reply.',
    offer: "Don't have the app? Download it for free and start building your own zones: ",
    download: downloadUrl || `${makersSite}/download`,
  };
}

export function digestText(digest: Digest): string {
  const { since, counts, open, offer, download } = wordsOf(digest);
  const { runs = 0, byRule = {} } = (digest.forOwner && digest.automations) || {};
  return [
    `ZONES - DAILY SUMMARY\nWhat happened in your zones\n${since}\n${counts}`,
    ...digest.zones.map(zoneText),
    ...(runs ? [`Automations: ${runs} run(s) - ${Object.keys(byRule).join(', ')}`] : []),
    `${open}\n${offer}${download}`,
    `--\n${serviceLine}`,
  ].join('\n\n');
}

export function digestHtml(digest: Digest): string {
  const { since, counts, open, offer, download } = wordsOf(digest);
  const parts = [
    `<div style="${capitals}">Zones - daily summary</div><h1 style="margin:4px 0;font-size:22px">What happened in your zones</h1>`,
    `<div style="font-size:13px;${muted}">${e(since)}<br>${counts}</div>`,
    ...digest.zones.map(zoneSection),
    digest.forOwner ? automationsHtml(digest.automations) : '',
    `<p style="margin-top:24px;font-size:13px;${muted}">${e(open)}<br>${e(offer)}<a href="${e(download)}">${e(download)}</a></p>`,
  ];
  return mailPage(parts.join(''), 'zone_digest');
}

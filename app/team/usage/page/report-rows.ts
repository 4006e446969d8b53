import { html, type Html } from '#core/page/html.ts';
import type { UsageReport } from '../shared/usage-report.ts';

type Row = (label: string, value: unknown) => Html;
type Fields = { readonly [field: string]: unknown };
/** A field's label; `true` behind it where the value is a time. */
type Labels = { readonly [field: string]: string | readonly [label: string, isTime: true] };

const kindRows = { zonesProspect: 'Prospect zones', zonesWork: 'Work Zones', zonesTeam: 'Team Zones', zonesHome: 'Rudi Zadus' };
const zoneRows: Labels = {
  zonesLive: 'Zones live',
  zonesDown: 'Zones taken down',
  zoneLastPublishedAt: ['Last published', true],
  zoneLastActivityAt: ['Last reader activity', true],
};
const actRows: Labels = {
  views: 'Views',
  questions: 'Questions',
  unanswered: 'Unanswered questions',
  answers: 'Answers',
  requests: 'Requests',
  favourites: 'Favourites',
  comments: 'Comments',
  reply: 'Replies',
  note: 'Notes',
  ping: 'Pings',
  tab: 'Sections read',
  doc: 'Documents opened',
  media: 'Videos played',
  click: 'Links followed',
  download: 'Downloads',
  drop: 'Files left',
  task: 'Steps updated',
  form: 'Forms filled in',
  intake: 'Intakes filled in',
  quote: 'Numbers sent for a quote',
};
const alsoSent: Labels = {
  eventsAhead: 'Events ahead',
  properties: 'Properties',
  showingDays: 'Showing days',
  showingsBooked: 'Showings booked',
  zevirChecksLive: 'Vozi Zevirs live',
  zevirChecksClosed: 'Vozi Zevirs closed',
  zevirAnswers: 'Vozi Zevir answers back',
  clicks: 'Clicks',
  minutes: 'Active minutes',
  miles: 'Miles traveled',
  referredBy: 'Invited by',
  bootErrors: 'Steps of the start that failed',
  computeError: 'Why it could not count',
  partial: 'Could not count',
};
const packRows: Labels = { loaded: 'Packs on this install', reads: 'Pack reads by month', syncedAt: ['Packs last checked', true] };
/** What the summary's head shows. */
export const headRows: Labels = {
  name: 'Name',
  email: 'Email',
  company: 'Company',
  phone: 'Phone',
  installId: 'This computer',
  appVersion: 'Version',
  registeredAt: ['In use since', true],
  retentionDays: 'Days in use',
  lastActive: ['Built', true],
  ownedAccounts: 'Accounts',
  emailsSent: 'Emails sent',
  outboundShares: 'Accounts shared',
  sharedRoomCount: 'Shared accounts',
  events: 'Events',
  listings: 'Listings',
};
const named = new Set([
  ...[kindRows, zoneRows, alsoSent, headRows].flatMap((rows) => Object.keys(rows)),
  'eventsPublished',
  'zonesByKind',
  'zoneActivity',
  'packs',
]);

function shown(value: unknown, isTime = false): string {
  if (value === undefined || value === null || value === '') return '—';
  if (typeof value === 'boolean') return value ? 'yes' : 'no';
  if (isTime) {
    const time = new Date(String(value));
    return Number.isNaN(time.getTime()) ? String(value) : time.toLocaleDateString();
  }
  if (typeof value !== 'object') return String(value);
  const entries = Object.entries(value).map(([key, inner]) => `${key}: ${Object(inner) === inner ? JSON.stringify(inner) : shown(inner)}`);
  return entries.join(', ') || 'none';
}

export function rowsOf(labels: Labels, from: Fields, row: Row): Html[] {
  return Object.entries(labels).flatMap(([field, label]) => {
    if (from[field] === undefined) return [];
    const [words, isTime] = typeof label === 'string' ? [label] : label;
    return row(words, shown(from[field], isTime));
  });
}

/** The fields that no label names, under their own keys. */
function others(from: Fields, isNamed: (key: string) => boolean, row: Row): Html[] {
  return Object.keys(from).flatMap((key) => (isNamed(key) ? [] : row(key, shown(from[key]))));
}

export function _zvUsageKindRows(report: UsageReport | undefined, row: Row): Html {
  if (!report || typeof row !== 'function') return html``;
  const { zonesProspect, eventsPublished } = report;
  const from: Fields = { ...report };
  const kinds = Object.entries(kindRows).flatMap(([field, label], at) => {
    const count = from[field] || 0;
    return at < 2 || count ? row(`– ${label}`, shown(count)) : [];
  });
  return html`${zonesProspect !== undefined && kinds}${eventsPublished !== undefined && row('Event pages live', shown(eventsPublished))}`;
}

export function _zvUsageMoreRows(report: UsageReport | undefined, row: Row): Html {
  if (!report || typeof row !== 'function') return html``;
  const { zoneActivity = {}, zonesByKind = {}, packs } = report;
  const byKind = Object.entries(zonesByKind).map(([kind, { live, down }]) =>
    row(`Kind: ${kind.replaceAll('_', ' ')}`, `${live} live, ${down} down`),
  );
  const from: Fields = { ...report };
  const rest = others(from, (key) => named.has(key), row);
  const ofPacks: Fields | undefined = packs && { ...packs };
  return html`<div class="usage-columns">
    <div>
      <h4>In your zones (counts only)</h4>
      <dl class="facts">
        ${rowsOf(zoneRows, from, row)}${rowsOf(actRows, zoneActivity, row)}${others(zoneActivity, (key) => key in actRows, row)}${byKind}
      </dl>
    </div>
    <div>
      <h4>Also sent</h4>
      <dl class="facts">${rowsOf(alsoSent, from, row)}</dl>
      ${
        ofPacks &&
        html`<h4>Packs</h4>
          <dl class="facts">${rowsOf(packRows, ofPacks, row)}${others(ofPacks, (key) => key in packRows, row)}</dl>`
      }
      ${
        rest.length > 0 &&
        html`<h4>Other</h4>
          <dl class="facts">${rest}</dl>`
      }
    </div>
  </div>`;
}

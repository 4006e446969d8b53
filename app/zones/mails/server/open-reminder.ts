// Who is reminded of a zone that they never opened, and in which words.
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { xmlText as e } from '#core/shared/xml-text.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { closesAt, isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { plainAddress } from '../shared/digest.ts';
import { linkLine, mostTiles, type Tile } from '../shared/invite.ts';
import { boxed, mailButton, mailPage, muted, serviceLine, type Letter } from '../shared/markup.ts';
import type { WorkFacts } from './door.ts';

export const FIRST_DAYS = 3;
export const AGAIN_DAYS = 7;
export const MAX_REMINDERS = 2;
export const STALE_DAYS = 30;
const day = 86_400_000;

export interface DueReader {
  ref: string;
  email: string;
  name: string;
  invitedAt: string;
  days: number;
  /** Which reminder this would be. */
  n: number;
}

export function openedBy({ viewLog = {}, activity = [] }: Zone, ref: string, name = ''): boolean {
  const called = name.trim().toLowerCase();
  const isTheirs = (view: { ref?: string; name?: string }): boolean =>
    view.ref ? view.ref === ref : called !== '' && view.name?.trim().toLowerCase() === called;
  return Object.hasOwn(viewLog, ref) || activity.some((act) => act.kind === 'view' && isTheirs(act));
}

export function due(zone: Zone, now: number, { ownEmail = '' }: { ownEmail?: string } = {}): DueReader[] {
  const isWork = zone.entityType === 'work_zone';
  if (!isLive(zone) || zone.archivedAt || zone.remindersOff || zone.entityType === 'booking' || closesAt(zone) < now) return [];
  return Object.entries(zone.content?.viewers ?? {}).flatMap(([ref, { name = '', kind, email: given }]) => {
    const email = plainAddress(given);
    const { at, reminders = [] } = zone.inviteLog?.[ref] ?? {};
    // The link to a Work Zone may have been sent by hand.
    const start = Date.parse(at || (isWork && (zone.createdAt || zone.publishedAt)) || '');
    if (!email || email === plainAddress(ownEmail) || (isWork && kind === 'sender') || Number.isNaN(start) || openedBy(zone, ref, name))
      return [];
    const sent = reminders.map((time) => Date.parse(time)).filter(Number.isFinite);
    const isDue = sent.length
      ? sent.length < MAX_REMINDERS && now - Math.max(...sent) >= AGAIN_DAYS * day
      : now - start >= FIRST_DAYS * day && now - start <= STALE_DAYS * day;
    const reader = { ref, email, name: name.slice(0, 90), invitedAt: new Date(start).toISOString() };
    return isDue ? { ...reader, days: Math.floor((now - start) / day), n: sent.length + 1 } : [];
  });
}

function workItems(zone: Zone, record: WorkFacts | undefined, accountNames: string[]): Tile[] {
  const { accounts = [], suggested = [] } = (zone.content?.work ?? {}) as {
    accounts?: { name?: string; status?: string }[];
    suggested?: unknown[];
  };
  const given = accountNames.length ? accountNames : accounts.filter(({ status }) => status !== 'previous').map(({ name = '' }) => name);
  const names = given.filter(Boolean).map((name) => name.slice(0, 60));
  const more = names.length > 3 ? ` and ${names.length - 3} more` : '';
  const updates = (record?.updates ?? [])
    .slice(-40)
    .reverse()
    .filter(({ gone, text }) => !gone && text && !/^\d+ new (email|call|note)/.test(text));
  return [
    ...(names.length > 1
      ? [{ label: `${names.length} accounts we work together`, hint: names.slice(0, 3).join(', ') + more }]
      : names.map((label) => ({ label, hint: 'Where it stands, written from the record' }))),
    ...updates.slice(0, 2).map(({ account = '', text = '' }) => ({ label: account, hint: text })),
    ...(suggested.length
      ? [{ label: `${counted(suggested.length, 'thing')} waiting on you`, hint: 'Accept, or say it is not yours' }]
      : []),
  ];
}

export function itemsFor(zone: Zone, tiles: Tile[], record?: WorkFacts, accountNames: string[] = []): Tile[] {
  const own = zone.entityType === 'work_zone' ? workItems(zone, record, accountNames) : tiles.filter(({ label }) => label);
  return [...own, { label: 'Ask a question', hint: 'Right on the page; the answer comes back to you' }]
    .slice(0, mostTiles)
    .map(({ label, hint }) => ({ label: label.slice(0, 60), hint: hint.slice(0, 140) }));
}

export interface Reminder extends Pick<DueReader, 'name' | 'days' | 'n'> {
  title: string;
  senderName: string;
  senderCompany: string;
  isWork: boolean;
  url: string;
  hasPassword: boolean;
  items: Tile[];
}

export function mailFor({ name, title, senderName, senderCompany, days, n, isWork, url, hasPassword, items }: Reminder): Letter {
  const maker = (senderName || 'Your account team') + phrase(' at ', senderCompany);
  const greeting = `Hi${phrase(' ', firstNameOf(name))},`;
  const lead = `${maker} made a page ${isWork ? 'for your work together' : 'for you'} ${counted(days, 'day')} ago: ${title}. On it:`;
  const notes = [
    hasPassword && `If it asks for a password, ${senderName || 'the sender'} has it for you.`,
    n >= MAX_REMINDERS && 'This is the last reminder; the link keeps working.',
  ].filter((note) => note !== false);
  const listed = items.map(
    ({ label, hint }) => `<div style="margin:6px 0;${boxed}"><b>${e(label)}</b><br><span style="${muted}">${e(hint)}</span></div>`,
  );
  const body = `<p>${e(greeting)}</p><p>${e(lead)}</p>${listed.join('')}<p style="margin:20px 0">${mailButton('Open your zone', url)}</p>`;
  return {
    subject: n > 1 ? `Still there for you: ${title}` : `${senderName || 'Your account team'} made this for you: ${title}`,
    text: [
      greeting,
      lead,
      items.map(({ label, hint }) => `  - ${label}: ${hint}`).join('\n'),
      linkLine(url),
      ...notes,
      `--\n${serviceLine}`,
    ].join('\n\n'),
    html: mailPage(body + phrase(`<p style="font-size:13px;${muted}">`, e(notes.join(' ')), '</p>'), 'zone_reminder'),
  };
}

/** The look of an event's invitation: what it tells, taken from the event's page, and its colours, made from one accent. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { tableName } from '#core/shared/records.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { text } from '#book/records/shared/first-text.ts';
import type { EventRecord } from '../shared/event.ts';
import type { PageBlock } from '../shared/page-design.ts';
import { marked } from '../shared/rich-text.ts';
import { inviteLook, setInviteLook, type InviteLook } from '../shared/routes.ts';
import { _evTypeIsEventish } from './records.ts';

export interface InviteContent {
  /** HTML pieces in the page's order. */
  intro: string[];
  agenda: { title: string; desc: string; time: string }[];
  callout?: { title: string; items: { q: string; a: string }[] };
}

const heading = /^#+\s+(.+)$|^\*\*([^*]+)\*\*:?$/;
const agendaWords = /^(?:agenda|what we.ll cover|schedule|program(?:me)?)$/i;
const numbered = /^\d{1,3}[.)]\s/;
const bullet = /^[-*•]\s+(.*)$/;
/** A line of the host's, with its bold and italic parts. */
export const inline = (words: string): string => marked(xmlText(words));

/** A point of the programme; what stands before its colon is the title, which is bold in any case. */
function agendaPoint(written: string): InviteContent['agenda'][number] {
  const item = written.replaceAll('**', '');
  const at = item.indexOf(': ');
  const isPair = at > 0 && at < 90;
  return { title: isPair ? item.slice(0, at) : item, desc: isPair ? item.slice(at + 2) : '', time: '' };
}

/** Reads one text of the page; under a heading such as Agenda its list is the programme. */
function readText(written: string, into: InviteContent): void {
  let [paragraph, items, inAgenda]: [string[], string[], boolean] = [[], [], false];
  const close = (): void => {
    if (paragraph.length) into.intro.push(`<p>${inline(paragraph.join(' ')).replaceAll(' \n', '<br>')}</p>`);
    if (items.length) into.intro.push(`<ul>${items.map((item) => `<li>${inline(item)}</li>`).join('')}</ul>`);
    [paragraph, items] = [[], []];
  };
  for (const given of written.split('\n')) {
    const line = given.trim();
    const [isHeading, hashed, bold = ''] = heading.exec(line) ?? [];
    const item = bullet.exec(line)?.[1];
    if (!line) close();
    else if (isHeading) {
      close();
      const words = (hashed ?? bold).replaceAll('*', '').replace(/:$/, '').trim();
      inAgenda = agendaWords.test(words);
      if (!inAgenda) into.intro.push(`<p><strong>${xmlText(words)}</strong></p>`);
    } else if (item !== undefined && inAgenda) into.agenda.push(agendaPoint(item));
    else if (item !== undefined) {
      if (paragraph.length) close();
      items.push(item);
    } else {
      if (items.length) close();
      inAgenda = false;
      // The points of a numbered list stand below one another.
      paragraph.push(paragraph.length && numbered.test(line) ? `\n${line}` : line);
    }
  }
  close();
}

export function inviteContent(blocks: readonly PageBlock[]): InviteContent {
  const content: InviteContent = { intro: [], agenda: [] };
  for (const block of blocks) {
    if (block.on === false) continue;
    if (block.kind === 'text') readText(text(block.text), content);
    if (block.kind === 'agenda')
      for (const { item, who, time } of block.rows ?? [])
        if (text(item) || text(time)) content.agenda.push({ title: text(item), desc: text(who), time: text(time) });
    const items = block.kind === 'faq' && !content.callout ? (block.items ?? []).filter(({ q, a }) => text(q) || text(a)).slice(0, 3) : [];
    if (items.length)
      content.callout = { title: text(block.title) || 'Good to know', items: items.map(({ q, a }) => ({ q: text(q), a: text(a) })) };
  }
  return content;
}

export type Palette = Readonly<Record<'acc' | 'hero' | 'heroText' | 'heroSoft' | 'tint' | 'tintLine' | 'ink' | 'muted', string>>;

export function invitePalette(accent: string): Palette {
  const hex = /^#?([\da-f]{6})$/i.exec(accent.trim())?.[1]?.toLowerCase() ?? '9333ea';
  const parts = [0, 2, 4].map((at) => parseInt(hex.slice(at, at + 2), 16));
  const towards = (target: readonly number[], share: number): string => {
    const moved = parts.map((part, at) => Math.round(part + ((target[at] ?? 0) - part) * share));
    return `#${moved.map((part) => part.toString(16).padStart(2, '0')).join('')}`;
  };
  const white = [255, 255, 255];
  return {
    acc: `#${hex}`,
    hero: towards([14, 23, 41], 0.78),
    heroText: '#ffffff',
    heroSoft: towards(white, 0.82),
    tint: towards(white, 0.9),
    tintLine: towards(white, 0.75),
    ink: '#0e1729',
    muted: '#54617a',
  };
}

export const lookOf = ({ inviteLook: look }: EventRecord): InviteLook => (look === 'invitation' ? 'invitation' : 'card');

const cleanTagline = (given: string): string => given.replace(/\s+/g, ' ').trim().slice(0, 200);

function find(app: App, type: string, id: string): EventRecord | ReturnType<typeof refuse> {
  if (!type || !id || !_evTypeIsEventish(app, type)) return refuse(400, 'an event type and id are required');
  return (app.store.get(tableName(type), id) as EventRecord | null) ?? refuse(404, 'event not found');
}

const isEvent = (found: ReturnType<typeof find>): found is EventRecord => 'id' in found;
const told = (event: EventRecord) => ({ ok: true as const, look: lookOf(event), tagline: text(event.inviteTagline) });
const key = z.string().default('');

export const answerInviteLook: Answered[] = [
  answer(inviteLook, { type: key, id: key }, ({ type, id }, app) => {
    const found = find(app, type, id);
    return isEvent(found) ? told(found) : found;
  }),
  answer(setInviteLook, { type: key, id: key, look: z.string().optional(), tagline: z.string().optional() }, async (sent, app) => {
    const { type, id, look, tagline } = sent;
    const found = find(app, type, id);
    if (!isEvent(found)) return found;
    const changed = {
      ...(look !== undefined && { inviteLook: look === 'invitation' ? 'invitation' : 'card' }),
      ...(tagline !== undefined && { inviteTagline: cleanTagline(tagline) }),
    };
    const stored = await app.store.patch(tableName(type), id, changed as object);
    return told((stored ?? { ...found, ...changed }) as EventRecord);
  }),
];

import { nearDay } from '#book/records/shared/near-day.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { capital } from '#core/shared/capital.ts';
import type { Touch } from '../../shared/contact-relationship.ts';

const looks: { readonly [type: string]: readonly [colour: string, word: string] } = {
  note: ['#7b6dff', 'Note'],
  auto: ['#94a3b8', 'Auto-reply'],
  in: ['#10b981', 'Reply'],
  meeting: ['#f5a623', 'Meeting'],
  activity: ['#a78bfa', 'Activity'],
  open: ['#14b8a6', 'Opened'],
  click: ['#06b6d4', 'Clicked'],
};
const byMachine = ['#eab308', 'Opened (auto?)'] as const;
const sent = ['#3b82f6', 'Sent'] as const;

export function lookOf({ type, suspect }: Touch): readonly [colour: string, word: string] {
  if (type === 'open' && suspect) return byMachine;
  return (Object.hasOwn(looks, type) && looks[type]) || sent;
}

/** A time that a row of dots covers, in milliseconds. */
export interface Span {
  start: number;
  length: number;
}

const sizes: { readonly [type: string]: number } = { meeting: 11, in: 9 };

/** A touch on the bar: where it happened in time, in the colour of what it was. */
export function dot(touch: Touch, { start, length }: Span): Html | '' {
  const at = Date.parse(touch.date);
  if (Number.isNaN(at)) return '';
  const left = length > 0 ? (((at - start) / length) * 100).toFixed(2) : '50';
  const [colour, word] = lookOf(touch);
  const size = sizes[touch.type] ?? 7;
  return html`<i${attributes({ class: 'dot', style: `left:${left}%;--z:${size}px;background:${colour}`, title: `${word} · ${nearDay(touch.date)}` })}></i>`;
}

const activities: { readonly [type: string]: string } = {
  call: 'Call',
  text: 'Text',
  sms: 'Text',
  linkedin: 'LinkedIn',
  dm: 'DM',
  email: 'Email',
  note: 'Note',
  demo: 'Demo',
  online_meeting: 'Meeting',
  onsite: 'Onsite',
  intro_call: 'Intro call',
};

/** What a touch was, in a list of them. */
export function labelOf(touch: Touch): string {
  const { type, channel, subject, actType = '', attempt } = touch;
  if (type === 'note' || channel === 'note') return 'Note';
  if (type === 'meeting') return subject || 'Meeting';
  if (type !== 'activity' && channel !== 'activity') return lookOf(touch)[1];
  const word = Object.hasOwn(activities, actType) ? activities[actType] : capital(actType);
  return `${word || 'Activity'}${attempt ? ' (no answer)' : ''}`;
}

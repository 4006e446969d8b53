/** The mails before a showing day, written from its stops alone. */
import { phrase } from '#core/shared/phrase.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { ShowingDay, Stop } from './showing-day.ts';

export function money(value: unknown): string {
  const dollars = Math.round(readAmount(value) ?? 0);
  return dollars ? fullMoney(dollars) : '';
}

export function hm(time = ''): string {
  const [, hour, minutes] = /^(\d\d?):(\d\d)/.exec(time) ?? [];
  return hour ? `${Number(hour) % 12 || 12}:${minutes} ${Number(hour) < 12 ? 'AM' : 'PM'}` : time;
}

export function dayLabel(day = ''): string {
  const noon = new Date(`${day}T12:00`);
  return Number.isNaN(noon.getTime()) ? day : noon.toLocaleDateString('en-US', { weekday: 'long', month: 'long', day: 'numeric' });
}

function stopLines({ at, address, town, headline, price }: Stop, index: number): string[] {
  const about = [headline, money(price) || price].filter(Boolean).join(' · ');
  return [`${index + 1}. ${phrase('', hm(at), ' — ')}${address || 'A stop'}${phrase(', ', town)}`, ...(about ? [`   ${about}`] : [])];
}

export function itineraryText({ date, time, stops = [] }: ShowingDay, firstName: string, agent: string): string {
  return [
    `Hi ${firstName || 'there'},\n`,
    `Here is our plan for ${dayLabel(date)}${phrase(', starting at ', hm(time))}:\n`,
    ...stops.flatMap(stopLines),
    '\nI’ll send the Vozi Zevir link on the day so you can rate each home as we go. Reply here with anything you want to add or change.\n',
    agent ? `See you then,\n${agent}` : 'See you then!',
  ].join('\n');
}

export function confirmText({ date }: ShowingDay, { address, town, at, mins }: Stop, firstName: string, agent: string): string {
  const when = `${dayLabel(date)}${phrase(' at ', hm(at))}${mins ? ` (about ${mins} minutes)` : ''}`;
  return [
    `Hi ${firstName || 'there'},`,
    `Confirming our showing at ${address || 'your listing'}${phrase(', ', town)} on ${when}.`,
    'Please let me know if anything about access or timing has changed.',
    `Thanks,\n${agent}`.trim(),
  ].join('\n\n');
}

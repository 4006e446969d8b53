import { _evTimeCompose } from '#day/calendar/shared/event-time.ts';
import type { Options } from './state.ts';

export function evHours({ start, end }: Pick<Options, 'start' | 'end'>): string {
  return [start, end].flatMap((time) => (time ? [_evTimeCompose(time, null)] : [])).join(' – ');
}
export function evWhen(o: Pick<Options, 'date' | 'start' | 'end'>): string {
  const day = new Date(`${o.date}T12:00`).toLocaleDateString('en-US', { weekday: 'long', month: 'long', day: 'numeric' });
  return `${day}, ${evHours(o)}`;
}
export function evPlace({ kind, location, address }: Pick<Options, 'kind' | 'location' | 'address'>): string {
  const where = location.trim() || address.trim();
  if (kind === 'online') return 'online';
  return kind === 'hybrid' ? `${where} and online` : where;
}

const platforms: readonly (readonly [name: string, hosts: RegExp])[] = [
  ['Zoom', /(?:^|\.)zoom\.(?:us|com)$/],
  ['Microsoft Teams', /(?:^|\.)teams\.(?:microsoft|live)\.com$/],
  ['Google Meet', /^meet\.google\.com$/],
  ['Webex', /(?:^|\.)webex\.com$/],
];
export function platformOf(link: string): string {
  const host = URL.parse(link)?.hostname ?? '';
  return platforms.find(([, hosts]) => hosts.test(host))?.[0] ?? 'Online';
}

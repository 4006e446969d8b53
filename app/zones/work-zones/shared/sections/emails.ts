/** The Emails section of an account: each conversation by who wrote last, and what it says. */
import { addressIn, inOrder } from '#core/shared/header-addresses.ts';
import type { ThreadDigest } from '#zones/hub/shared/material.ts';
import { inLine, opening, plural } from './lines.ts';

export const MAX_THREADS = 8;
export const MAX_BODY = 3900;
const dayMs = 86_400_000;

type Mail = Partial<Omit<ThreadDigest, 'lastDir'>> & { at: string; lastDir?: string };
type DayFn = (time: string) => string;
const bareDay: DayFn = (time) => time.slice(0, 10);

/** An address, and marks of quotation; an apostrophe within a name belongs to it. */
const notItsName = /<[^>]*>|["“”„«»]|(?<!\p{L})['‘’]|['‘’](?!\p{L})/gu;

/** As one says it: "Berg, Elin" is Elin Berg. Many mails bear an address alone. */
function senderOf(from: string): string {
  const name = inOrder(from.replace(notItsName, '').trim());
  return (name || addressIn(from) || 'Someone').slice(0, 50);
}

/** Who wrote last, when, and how many messages went each way. */
export function lineOf(mail: Mail, dayFn: DayFn = bareDay): string {
  const { at, from = '', count = 0, inCount = 0, outCount = 0, lastDir, startedAt } = mail;
  const n = inCount + outCount || count;
  const who = lastDir === 'in' ? `${senderOf(from)} wrote` : lastDir === 'out' ? 'We wrote' : 'Last message';
  const since = startedAt && dayFn(startedAt) !== dayFn(at) ? ` since ${dayFn(startedAt)}` : '';
  const ways = inCount + outCount > 0 ? ` (${inCount} from them, ${outCount} from us)` : '';
  return [`${who} ${dayFn(at)}`, ...(n > 1 ? [`${n} messages${since}${ways}`] : n === 1 ? ['1 message'] : [])].join(' · ');
}

export function emailsBody(mails: readonly Mail[], windowDays: number | undefined, nowMs: number, dayFn: DayFn = bareDay): string {
  const days = windowDays || 90;
  const kept = mails.filter(({ at }) => Date.parse(at) >= nowMs - days * dayMs).toSorted((a, b) => b.at.localeCompare(a.at));
  if (!kept.length) return '';
  const sum = (field: 'inCount' | 'outCount'): number => kept.reduce((total, mail) => total + (mail[field] ?? 0), 0);
  const [received, sent] = [sum('inCount'), sum('outCount')];
  const lastIn = kept
    .map((mail) => mail.lastIn ?? '')
    .toSorted()
    .at(-1);
  const head = [
    `**${kept.length} ${plural(kept.length, 'conversation')}** in the last ${days} days`,
    ...(received + sent > 0 ? [`${received} ${plural(received, 'message')} from them, ${sent} from us`] : []),
    ...(lastIn ? [`last heard from them ${dayFn(lastIn)}`] : []),
  ].join(' · ');

  const bullet = (mail: Mail): string =>
    [
      `- **${inLine(mail.subject?.replaceAll('*', ''), 110) || '(no subject)'}**`,
      `  - ${lineOf(mail, dayFn)}`,
      ...(mail.summary?.trim() ? [`  - ${opening(mail.summary, 240)}`] : []),
    ].join('\n');
  const written = (count: number): string => {
    const shown = kept.slice(0, count);
    const rest = shown.filter(({ lastDir }) => lastDir !== 'in' && lastDir !== 'out');
    const groups: [string, Mail[]][] = [
      ['They wrote last — a reply may be owed', shown.filter(({ lastDir }) => lastDir === 'in')],
      ['We wrote last — waiting on them', shown.filter(({ lastDir }) => lastDir === 'out')],
      [rest.length === shown.length ? 'Conversations' : 'Other conversations', rest],
    ];
    const more = kept.length - count;
    return [
      head,
      ...groups.flatMap(([title, of]) => (of.length ? [`### ${title}\n${of.map(bullet).join('\n')}`] : [])),
      ...(more ? [`${more} older ${plural(more, 'conversation')} not listed.`] : []),
    ].join('\n\n');
  };
  // Fewer conversations rather than one that breaks off.
  let count = Math.min(MAX_THREADS, kept.length);
  while (count > 1 && written(count).length > MAX_BODY) count -= 1;
  return written(count);
}

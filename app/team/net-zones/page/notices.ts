import { on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { phrase } from '#core/shared/phrase.ts';
import { verbOf } from '#zones/hub/shared/room-inbox.ts';
import type { Summary } from '../shared/net-zone.ts';
import { who } from './state.ts';

const toldKey = 'zvNzTold';
const mostRemembered = 500;

interface Notice {
  key: string;
  kind: 'info' | 'success';
  title: string;
  msg: string;
}

function* noticesOf({ id, title, role, status, owner, members, waiting, lastAt, news }: Summary): Generator<Notice> {
  const named = `“${title}”`;
  if (status === 'invited') {
    const msg = `${who(owner)} wants to work on ${named} with you in the app. Accept it in Shares › Zones.`;
    yield { key: `inv_${id}`, kind: 'info', title: 'A zone was connected to you', msg };
  }
  if (waiting) {
    const msg = `${named} — open the zone and look under Agreements.`;
    yield { key: `agw_${id}_${waiting}_${lastAt}`, kind: 'info', title: 'An agreement waits on you', msg };
  }
  if (role === 'member' && status === 'live')
    yield { key: `live_${id}`, kind: 'success', title: 'Zone ready', msg: `${named} is open in your app.` };
  // The owner reads of it among what needs them.
  if (role === 'member' && status === 'live' && news) {
    const msg = `${news.name || 'Someone'} ${verbOf(news)}${phrase(': “', news.text?.slice(0, 160) ?? '', '”')}`;
    yield { key: `news_${id}_${news.at}`, kind: 'info', title: `News on ${named}`, msg };
  }
  for (const member of members.filter((one) => one.status === 'accepted')) {
    const msg = `Allow their computer in Shares › Zones to send them ${named}.`;
    yield { key: `acc_${id}_${member.email}`, kind: 'info', title: `${who(member)} accepted`, msg };
  }
}

/** Tells each notice once, whichever window reads it first. */
export function tellNews(zones: Summary[]): void {
  const before = kept(toldKey)?.split('\n') ?? [];
  // Who has agreed hears of it again when the wording changes, which is no activity on the page.
  const settled = zones.filter(({ waiting }) => !waiting).map(({ id }) => `agw_${id}_`);
  const told = before.filter((key) => !settled.some((start) => key.startsWith(start)));
  const news = zones.flatMap((zone) => [...noticesOf(zone)]).filter(({ key }) => !told.includes(key));
  if (!news.length && told.length === before.length) return;
  keep(toldKey, [...told, ...news.map(({ key }) => key)].slice(-mostRemembered).join('\n'));
  for (const { kind, title, msg } of news) on.showToast({ kind, title, msg });
}

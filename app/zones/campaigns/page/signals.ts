// Tells the owner once of each reader who is worth a call.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { openSignals } from '../shared/campaign.ts';

const key = 'zvZcSaid';
const most = { atOnce: 3, kept: 400, left: 200 };

function said(): Record<string, number> {
  try {
    return Object(JSON.parse(kept(key) ?? '{}')) as Record<string, number>;
  } catch {
    return {};
  }
}

export async function signalPoll(): Promise<void> {
  const answer = await ask(openSignals, {});
  if (!answer.ok) return;
  const told = said();
  const news = answer.signals.filter(({ roomId, id }) => !Object.hasOwn(told, `${roomId}|${id}`)).slice(0, most.atOnce);
  for (const { roomId, id, kind, zone, text, next } of news) {
    told[`${roomId}|${id}`] = 1;
    on.showToast({
      id: `zvzc-${(roomId + id).replace(/[^a-z\d]/gi, '')}`,
      kind: kind === 'pricing' ? 'warning' : 'info',
      title: (kind === 'joined' ? 'New on ' : 'Worth a call · ') + (zone || 'a zone'),
      msg: `${text}. ${next}`,
      persistent: true,
      actionLabel: 'Open the series',
      onclickJs: call('_zvZoneCampOpen', roomId),
    });
  }
  if (!news.length) return;
  const entries = Object.entries(told);
  keep(key, JSON.stringify(entries.length > most.kept ? Object.fromEntries(entries.slice(-most.left)) : told));
}

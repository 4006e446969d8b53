import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { wasSent, type Email } from '#mail/mailbox/shared/message.ts';
import { workTracks } from '#outreach/tracking/server/door.ts';
import { genuineOpens } from '#outreach/tracking/shared/scanner-clicks.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';

export const dayMs = 86_400_000;
const minuteMs = 60_000;

/** The times at which mail went to or came from an address, the earliest first. */
type Times = ReadonlyMap<string, readonly number[]>;

export interface Tracked extends EmailTrack {
  time: number;
  address: string;
  /** Its opens look like those of a machine. */
  suspect: boolean;
  opened: boolean;
  clicked: boolean;
  replied: boolean;
}

function sorted(byAddress: Map<string, number[]>): Times {
  for (const times of byAddress.values()) times.sort((a, b) => a - b);
  return byAddress;
}
const add = (to: Map<string, number[]>, address: string, time: number): void => {
  if (!address || Number.isNaN(time)) return;
  const times = to.get(address);
  if (times) times.push(time);
  else to.set(address, [time]);
};

/** The first time after `from`, in a sorted list. */
function next(times: readonly number[], from: number): number | undefined {
  let [low, high] = [0, times.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (times[middle]! > from) high = middle;
    else low = middle + 1;
  }
  return times[low];
}

/** An answer came more than a minute after the mail, and before the next one to the same person or 30 days. */
export function wasAnswered(time: number, sends: readonly number[] = [], answers: readonly number[] = []): boolean {
  const until = next(sends, time) ?? time + 30 * dayMs;
  const answer = next(answers, time + minuteMs);
  return answer !== undefined && answer < until;
}

const inboundFields = ['addr', 'from', 'date', 'dir', 'direction', 'kind', 'subject', 'mailClass', 'isBounce', 'inReplyTo'] as const;
const bare = (text: unknown): string => (/[^\s<>"]+@[^\s<>"]+/.exec(String(text ?? ''))?.[0] ?? '').toLowerCase();

/** Every tracked mail of the user's work with what came of it. Addresses are looked up once, not per mail. */
export async function trackedSends(app: App): Promise<Tracked[]> {
  const { store } = app;
  const tracks = await workTracks(app, await store.find('email_track'));
  const [sends, answers] = [new Map<string, number[]>(), new Map<string, number[]>()];
  await eachInSteps(tracks, ({ toKey = '', sentAt }) => add(sends, toKey.toLowerCase(), Date.parse(sentAt ?? '')));
  await eachInSteps(await store.findLiteSoon('email', inboundFields), (row) => {
    const mail = row as unknown as Email;
    if (!wasSent(mail) && isWritten(mail)) add(answers, bare(row.addr || row.from), Date.parse(String(row.date ?? '')));
  });
  const [sentTo, heardFrom] = [sorted(sends), sorted(answers)];
  const found: Tracked[] = [];
  await eachInSteps(tracks, (track) => {
    const [address, time] = [(track.toKey ?? '').toLowerCase(), Date.parse(track.sentAt ?? '')];
    const opened = genuineOpens(track) > 0;
    found.push({
      ...track,
      address,
      time,
      suspect: Number(track.openCount) > 0 && !opened,
      opened,
      clicked: Number(track.clickCount) > 0 && !track.clickSuspect,
      replied: wasAnswered(time, sentTo.get(address), heardFrom.get(address)),
    });
  });
  return found;
}

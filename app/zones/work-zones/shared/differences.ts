/** The entries that tell how a page differs from the one before it. */
import { cut } from '#zones/hub/shared/cut.ts';
import type { UpdateEntry, WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Work, WorkAccount, WorkMeeting } from '#zones/hub/shared/work.ts';
import { countedText, dayText, forPage, meetingKey, settleMail, snapOf, tidy, type AccountSnap, type Snapshot } from './updates.ts';

const mostKept = 300;

type Told = Pick<UpdateEntry, 'kind' | 'text'> & Partial<UpdateEntry>;

function dealChanges({ opps = [], closed = [] }: WorkAccount, before: AccountSnap): Told[] {
  return opps.flatMap((deal): Told[] => {
    const { id, name = 'Deal', stage = '', closeDate = '' } = deal;
    const was = before.opps[id];
    const end = closed.find((one) => one.id === id);
    if (end) {
      if (before.closed.includes(id)) return [];
      return [{ kind: end.won ? 'deal_won' : 'deal_lost', text: `${name} was ${end.won ? 'won' : 'lost'}`, on: end.at }];
    }
    // Where the list was full, a deal that it did not hold may be an old one.
    if (!was) return before.oppsFull ? [] : [{ kind: 'deal_new', text: `New deal: ${name}${stage && ` (${stage})`}` }];
    if (was.stage !== stage)
      return [{ kind: 'deal_stage', text: `${name} moved from ${was.stage || 'no stage'} to ${stage || 'no stage'}` }];
    return was.closeDate !== closeDate && closeDate ? [{ kind: 'deal_date', text: `${name} now closes ${dayText(closeDate)}` }] : [];
  });
}

function meetingChanges({ upcoming = [], held = [] }: WorkAccount, before: AccountSnap): Told[] {
  const isNew = (list: string): ((one: WorkMeeting) => boolean) => {
    const known = new Set(list.split('|'));
    return (one) => !known.has(meetingKey(one));
  };
  return [
    ...held.filter(isNew(before.held)).map(({ label, at }) => ({ kind: 'meeting_held', text: `Meeting held: ${label}`, on: at })),
    ...upcoming.filter(isNew(before.up)).map(({ label, at }) => ({ kind: 'meeting_new', text: `Meeting booked: ${label}`, on: at })),
  ];
}

function countedChanges({ counts = {}, mailTop = [], noteTop = [] }: WorkAccount, { n }: AccountSnap, since: string): Told[] {
  const more = (now = 0, was = 0): number => Math.max(0, now - was);
  const [nin, nout] = [more(counts.emailsIn, n.in), more(counts.emailsOut, n.out)];
  const [calls, notes] = [more(counts.calls, n.calls), more(counts.notes, n.notes)];
  const newTitles = (facts: typeof mailTop): string[] => facts.filter(({ at = '' }) => at > since).map(({ title }) => cut(title, 320));
  const told = (kind: string, count: object, detail: string[] = []): Told => ({ kind, ...count, text: countedText(kind, count), detail });
  return [
    ...(nin + nout ? [told('mail', { nin, nout }, newTitles(mailTop))] : []),
    ...(calls ? [told('call', { n: calls })] : []),
    ...(notes ? [told('note', { n: notes }, newTitles(noteTop).slice(0, 2))] : []),
  ];
}

function todoChanges({ todos = [] }: WorkAccount, before: AccountSnap): Told[] {
  return todos
    .filter(({ own, id }) => !own && !before.todos.includes(id))
    .map(({ text, subject, due }) => ({ kind: 'todo', text: `For you: ${text || subject}`, ...(due && { on: due }) }));
}

function changesOf(account: WorkAccount, before: AccountSnap | undefined, since: string): Told[] {
  if (!before) return [{ kind: 'account_new', text: 'New on your page' }];
  return [
    ...dealChanges(account, before),
    ...meetingChanges(account, before),
    ...todoChanges(account, before),
    ...countedChanges(account, before, since),
  ];
}

/** The fields of the record after this page went up, and what the page itself tells of changes. */
export function noteChanges(
  zone: Pick<WorkZone, 'snap' | 'updates' | 'snapMailV' | 'publishedAt' | 'acks'>,
  work: Work,
  nowMs: number,
): { fields: Pick<WorkZone, 'updates' | 'snap' | 'snapMailV'>; shown: NonNullable<Work['updates']> } {
  const before = zone.snap as Snapshot | undefined;
  const at = new Date(nowMs).toISOString();
  const by = work.senders?.[0]?.name ?? '';
  const told = (before ? (work.accounts ?? []) : []).flatMap((account) =>
    changesOf(account, before?.[account.cid], zone.publishedAt ?? '').map((one) => ({ account, one })),
  );
  const fresh = told.map(({ account, one }, place): UpdateEntry => ({
    id: `up-${nowMs.toString(36)}-${place.toString(36)}`,
    at,
    cid: account.cid,
    account: cut(account.name, 120),
    by: cut(by, 60),
    ...one,
    text: cut(one.text, 260),
  }));
  const settled = settleMail(zone, fresh, nowMs);
  const onPage = new Set(work.accounts?.map(({ cid }) => cid));
  const updates = [...settled.updates, ...settled.fresh].slice(-mostKept).map((entry): UpdateEntry => {
    const { gone: _, ...rest } = entry;
    return onPage.has(entry.cid) ? rest : { ...rest, gone: true as const };
  });
  const unread = updates.filter(({ id, gone }) => !gone && !Object.hasOwn(zone.acks ?? {}, id));
  return { fields: { updates, snap: snapOf(work), snapMailV: settled.snapMailV }, shown: forPage(tidy(unread), nowMs) };
}

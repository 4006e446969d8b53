// What the zone page reads, and what its readers do.
import { askApproval } from './approvals.ts';
import { z } from 'zod';
import { merge } from '#book/proposals/shared/quote-merge.ts';
import { isPassive, type Act } from '#zones/hub/shared/acts.ts';
import '#packs/homes/shared/zone-payload.ts';
import { byConsole, type Delta, type ReaderEnvelope, type ReaderOperations, type RoomState } from '#zones/hub/shared/operations.ts';
import { blocksFor } from '#zones/hub/shared/blocks.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { forReaders, type Reader } from './gate.ts';
import { tellOfNumbers, tellOwner } from './notices.ts';
import { addAct, cutTo, latestActs, minute, payloadOf, spend, takenAs, type Room } from './room.ts';

/** A visible page polls within six seconds; after a longer gap nobody was looking. */
const longestGapMs = 15_000;
const actsOfOne = { most: 120, perMs: minute };
const mostFields = 100;

type Poll = ReaderOperations['roomGet']['sent'];

/** Notes what a reader did, under their name and reference. */
export function noteAct(cloud: Cloud, { room, ref, viewer, from, isOwner }: Reader, done: Omit<Act, 'at'>): Act {
  spend(cloud, `act ${room.token} ${from}`, actsOfOne);
  // The owner may be looking with a reader's eyes, and still speaks for themself.
  if (isOwner) return addAct(cloud, room, { ...done, name: payloadOf(cloud, room).sharedBy?.name || done.name, byEmail: room.owner });
  return addAct(cloud, room, { ...done, name: done.name || viewer?.name || 'Prospect', ...(ref && { ref }) });
}

/** A load of the page is one visit, and the time between its polls is time spent reading. */
function noteVisit(cloud: Cloud, reader: Reader, { have, tab = '' }: Poll): void {
  const { db } = cloud;
  const { room, ref, device, sid } = reader;
  const visit = db
    .prepare<[string, string], { seenMs: number }>('SELECT seenMs FROM room_visits WHERE room = ? AND sid = ?')
    .get(room.token, sid);
  if (!visit && !have) noteAct(cloud, reader, { kind: 'view' });
  if (!sid) return;
  db.prepare(
    'INSERT INTO room_visits (room, sid, device, seenMs) VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET seenMs = excluded.seenMs',
  ).run(room.token, sid, device, cloud.now());
  const gap = cloud.now() - (visit?.seenMs ?? 0);
  if (visit && ref && gap > 0 && gap <= longestGapMs)
    db.prepare('INSERT INTO room_time VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET ms = ms + excluded.ms').run(room.token, ref, tab, gap);
}

function quoteStateOf(cloud: Cloud, room: Room): RoomState['quoteState'] {
  return latestActs(cloud, room, ['quote'], 1).map(({ fields = {}, name = '', at, requested = false }) => ({
    fields,
    name,
    at,
    requested,
  }))[0];
}

/** No part of it carries a reference, which is somebody's personal link. */
export function conversationOf(cloud: Cloud, room: Room): Pick<RoomState, 'comments' | 'questions' | 'answers'> {
  const said = ({ name = '', text = '', at }: Act): { name: string; text: string; at: string } => ({ name, text, at });
  return {
    comments: latestActs(cloud, room, ['comment', 'reply'], 100).map((act) => ({
      ...said(act),
      ...(act.kind === 'reply' && { owner: true as const }),
    })),
    questions: latestActs(cloud, room, ['question'], 200).map((act) => ({
      ...said(act),
      id: act.at,
      about: act.about,
      parent: act.parent,
    })),
    answers: latestActs(cloud, room, ['answer'], 400).map((act) => ({ ...said(act), qid: act.qid ?? '' })),
  };
}

/** The page as its reader may know it. */
function payloadFor(cloud: Cloud, { room, ref, viewer, isOwner }: Reader): ZonePayload {
  const payload = { ...payloadOf(cloud, room), viewers: viewer ? { [ref]: viewer } : {} };
  if (isOwner || !payload.blocks) return payload;
  return { ...payload, blocks: blocksFor(payload.blocks, viewer?.id, ref) };
}

function read(poll: Poll, cloud: Cloud, reader: Reader): RoomState {
  const { room, isOwner } = reader;
  if (!isOwner) noteVisit(cloud, reader, poll);
  const steps = latestActs(cloud, room, ['task'], 1000);
  const live = "SELECT count(DISTINCT iif(device = '', sid, device)) FROM room_visits WHERE room = ? AND seenMs > ?";
  return {
    ...(poll.have && poll.have === room.build ? { payloadUnchanged: true } : { payload: payloadFor(cloud, reader) }),
    publishedAt: room.build,
    ...conversationOf(cloud, room),
    taskState: Object.fromEntries(steps.map(({ taskId = '', done = false, at, name = '' }) => [taskId, { done, at, name }])),
    quoteState: quoteStateOf(cloud, room),
    homeMarks: homeMarksOf(cloud, reader),
    live: cloud.db
      .prepare(live)
      .pluck()
      .get(room.token, cloud.now() - longestGapMs) as number,
  };
}

function needed(value: string | undefined, sentence: string = 'Write something first.'): string {
  if (!value) throw new Refusal(400, sentence);
  return value;
}

const homesOf = ({ listings = [], fits = [] }: ZonePayload): { id: string; label: string }[] => [...listings, ...fits];

/** Who starred each home of a buyers' page and who asked to see it: the last word of each reader counts. */
export function homeMarksOf(cloud: Cloud, { room, ref }: Reader): RoomState['homeMarks'] {
  const marks: NonNullable<RoomState['homeMarks']> = {};
  const last = new Map(
    latestActs(cloud, room, ['star', 'see', 'hide'], 2000).map((act) => [`${act.kind} ${act.about} ${act.ref ?? act.name}`, act] as const),
  );
  if (!last.size) return undefined;
  for (const { kind, about = '', name = '', done, ref: whose = '' } of last.values()) {
    if (!done) continue;
    const mark = (marks[about.replace(/^listing:/, '')] ??= { starred: [], asked: [] });
    // Whom a home does not suit is nobody else's business.
    if (kind !== 'hide') (kind === 'star' ? mark.starred : mark.asked).push(name);
    if (ref && whose === ref) mark[kind === 'star' ? 'iStarred' : kind === 'see' ? 'iAsked' : 'iHid'] = true;
  }
  return marks;
}

/** Whether a reader asked this, and its owner has not answered it: their first answer is the published one, wherever they give it. */
function waits(cloud: Cloud, room: Room, qid: string): boolean {
  return conversationOf(cloud, room).questions.some(({ at }) => at === qid) && !payloadOf(cloud, room).qa?.some(({ at }) => at === qid);
}

/** The fields of its kind, under the names that the owner's app reads. */
function fieldsOf(sent: Delta & ReaderEnvelope, cloud: Cloud, { room, ref, isOwner }: Reader): Partial<Act> {
  const { label, text, fields = {}, taskId, about = '' } = sent;
  switch (sent.kind) {
    case 'tab':
    case 'doc':
    case 'media':
    case 'click':
    case 'download':
      return { label: needed(label, 'Say what was opened.'), secs: sent.secs };
    case 'question':
      return { text: needed(text), about: about || undefined, parent: sent.parent || undefined };
    case 'answer': {
      const qid = needed(sent.qid, 'Say which question this answers.');
      return { text: needed(text), qid, ...(isOwner && waits(cloud, room, qid) && { by: byConsole }) };
    }
    case 'comment':
    case 'note':
      return { text: needed(text) };
    case 'request':
      return { text: needed(text), category: sent.category, to: sent.to };
    case 'form':
    case 'intake':
      return { formTitle: sent.formTitle, fields, formRef: (sent.ref !== ref && sent.ref !== sent.viewer && sent.ref) || undefined };
    case 'task': {
      const { tasks = [], blocks = [] } = payloadOf(cloud, room);
      const step = [...tasks, ...blocks.flatMap(({ kind, rows = [] }) => (kind === 'tasks' ? rows : []))].find(({ id }) => id === taskId);
      return { taskId: needed(taskId, 'Say which step this is.'), label: step?.label ?? label, done: sent.done === true };
    }
    case 'quote': {
      // The numbers are the whole team's: a save adds to them, and takes out only what its reader emptied.
      const merged = merge(quoteStateOf(cloud, room)?.fields, fields, sent.cleared);
      return { fields: merged.fields, requested: sent.request === true, changedKeys: merged.diff };
    }
    case 'star':
    case 'see':
    case 'hide': {
      const home = homesOf(payloadOf(cloud, room)).find(({ id }) => about === `listing:${id}`);
      if (!home) throw new Refusal(404, 'This home is not on the page any more.');
      return { about, label: home.label, done: sent.done === true };
    }
    case 'ping':
      return {};
    default:
      throw new Refusal(400, 'This zone takes nothing of that kind.');
  }
}

async function takeDelta(sent: Delta & ReaderEnvelope, cloud: Cloud, reader: Reader): Promise<{ at: string }> {
  if (reader.isOwner && isPassive(sent)) return { at: '' };
  const earlier = takenAs(cloud, reader.room, sent.once);
  if (earlier) return { at: earlier.at };
  const once = sent.once || undefined;
  const act = noteAct(cloud, reader, { kind: sent.kind, name: sent.name, ...fieldsOf(sent, cloud, reader), once });
  if (act.kind === 'request' || act.requested || (act.kind === 'see' && act.done)) await tellOwner(cloud, reader, act);
  if (act.kind === 'quote' && !act.requested && act.changedKeys?.length && !reader.isOwner) void tellOfNumbers(cloud, reader, act);
  if (act.kind === 'form') await askApproval(cloud, reader, act);
  return { at: act.at };
}

const fieldValue = z.union([z.string(), z.number(), z.boolean(), z.null()]).transform((value) => String(value ?? '').slice(0, 4000));
// A form's field goes by its question, of whatever length.
const fields = z.record(z.string(), fieldValue).refine((given) => Object.keys(given).length <= mostFields, 'These are too many.');

export const readerEndpoints: Endpoint[] = [
  forReaders('roomGet', { have: cutTo(40), tab: cutTo(160) }, read),
  forReaders<'roomDelta', Delta>(
    'roomDelta',
    {
      kind: z.string(),
      name: cutTo(120),
      label: cutTo(160),
      secs: z.number().min(0).max(86_400).optional(),
      text: cutTo(4000),
      about: cutTo(120),
      parent: cutTo(40),
      qid: cutTo(300),
      category: cutTo(80),
      to: z.array(cutTo(254)).max(25).optional(),
      formTitle: cutTo(160),
      fields: fields.optional(),
      cleared: z.array(z.string()).max(mostFields).optional(),
      taskId: cutTo(80),
      done: z.boolean().optional(),
      request: z.boolean().optional(),
    },
    takeDelta,
    { maxBytes: 128 * 1024 },
  ),
];

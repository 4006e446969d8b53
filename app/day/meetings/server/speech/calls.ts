import { createWriteStream } from 'node:fs';
import { mkdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { finished, pipeline } from 'node:stream/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { readObject } from '#core/server/http/body.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { transcriptJobs } from '#book/memory/server/door.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { placeOn } from '#day/calendar/shared/activity-routes.ts';
import {
  deleteCall,
  fileCall,
  getCall,
  listCalls,
  retryTranscribing,
  startTranscribing,
  transcribeStatus,
  type Call,
  type NewCall,
} from '../../shared/calls.ts';
import { wall } from '#mail/filing/server/door.ts';
import { showsIn } from '#mail/filing/shared/sides.ts';
import { liveWatch } from '../live/detected.ts';
import { accountOf } from '../log/log.ts';
import { endWithin, transcribe } from './speech-to-text.ts';
import { toolsOf } from './tools.ts';

/** A recording in base64 has to fit into one text, which the engine ends at 512 MB. As it is, it may be of any size. */
const mostJson = 500 * 1024 ** 2;
const gone = (): Reply => refuse(404, 'This call is not there any more.');
export const recordingsOf = ({ dataDir }: App): string => join(dataDir, 'calls');
/** Where the recording of a call lies now. A data folder that was copied to another computer has it under the same name. */
async function recordingOf(app: App, audioPath = ''): Promise<string | null> {
  const name = audioPath.split(/[\\/]/).at(-1);
  if (!name) return null;
  return (await insideFolder(recordingsOf(app), audioPath)) ?? insideFolder(recordingsOf(app), name);
}
export const eraseRecordings = (app: App): Promise<void> => rm(recordingsOf(app), { recursive: true, force: true });

export interface CallQueue {
  /** Has a call turned into words once those before it are. */
  add(id: string): void;
  isBusy(): boolean;
  /** Goes on with what a restart cut short. */
  resume(): Promise<void>;
}
export const callQueue: Service<CallQueue> = service('calls to be transcribed');

export function makeCallQueue(app: App): CallQueue {
  const { store, log } = app;
  const waiting: string[] = [];
  let runs = false;

  async function work(): Promise<void> {
    runs = true;
    for (let id = waiting[0]; id; id = waiting[0]) {
      await app
        .use(transcriptJobs)
        .transcribe(id, async (audioPath, onProgress) =>
          transcribe(toolsOf(app), (await recordingOf(app, audioPath)) ?? audioPath, { onProgress }),
        )
        .catch((error: unknown) => log(`[meetings] the call ${id}: ${reasonOf(error)}`));
      waiting.shift();
    }
    runs = false;
  }
  return {
    isBusy: () => runs,
    add(id) {
      if (waiting.includes(id)) return;
      waiting.push(id);
      void store.patch('transcript', id, { status: 'waiting', aiError: '' }, { actor: 'system' });
      if (!runs) void work();
    },
    async resume() {
      if (!toolsOf(app).ready) return;
      for (const { id } of await store.find('transcript', { status: 'waiting' })) this.add(id);
    },
  };
}

type Sent = Omit<NewCall, 'participants'> & { participants?: unknown };

const idOf = (recordingId: string): string => `Call-${recordingId}`;

/** What the page recorded has just ended. Of a file, the earlier of its own times counts; some phones write none, as the year 1904. */
async function endOf(app: App, { endedAt, recordingId }: Sent, audioPath: string): Promise<string> {
  const told = endedAt || new Date(app.now()).toISOString();
  const within = recordingId ? NaN : await endWithin(toolsOf(app).ffmpeg, audioPath);
  return within > Date.UTC(2000) && within < Date.parse(told) ? new Date(within).toISOString() : told;
}

/** Keeps the recording and its record, whatever comes after. */
async function keep(app: App, call: Sent, audio: AsyncIterable<Uint8Array> | Uint8Array[]): Promise<Call> {
  const { ext, meetingSessionId = '', recordingId, ...sent } = call;
  const id = recordingId ? idOf(recordingId) : newId('Call-');
  const folder = recordingsOf(app);
  const audioPath = join(folder, `${id}.${ext}`);
  await mkdir(folder, { recursive: true });
  try {
    await pipeline(audio, createWriteStream(audioPath, { mode: 0o600 }));
    if (!(await stat(audioPath)).size) throw new Error('The recording is empty.');
  } catch (error) {
    await rm(audioPath, { force: true });
    throw error;
  }
  const meeting = meetingSessionId ? await app.use(liveWatch).recorded(meetingSessionId) : null;
  const companyId = sent.companyId || meeting?.companyId || '';
  const company = accountWith(app.store, companyId)?.name;
  const participants = Array.isArray(sent.participants) && sent.participants.length ? sent.participants : meeting?.participants;
  return app.store.put('transcript', {
    id,
    title: sent.title || meeting?.title || 'Call',
    companyId,
    ...(company && { company }),
    participants: (participants ?? []) as Transcript['participants'] & object,
    activityId: sent.activityId || meeting?.activityId || '',
    meetingSessionId,
    audioPath,
    endedAt: await endOf(app, call, audioPath),
    ...(sent.durationMs && { durationMs: sent.durationMs }),
    status: 'saved',
  });
}

const fields = {
  ext: z.string().regex(/^[a-z0-9]{1,8}$/i, 'is no file extension'),
  title: z.string().max(300).optional(),
  companyId: z.string().optional(),
  activityId: z.string().optional(),
  meetingSessionId: z.string().optional(),
  endedAt: z.iso.datetime().optional(),
  durationMs: z.coerce.number().optional(),
  recordingId: z.uuid().optional(),
};
const people = z.array(z.union([z.string(), z.looseObject({ name: z.string().optional() })]));
const inOne = z.object({ ...fields, participants: people.optional(), audio: z.string().min(1) });

/** Participants that travel in the address, as JSON. */
function listIn(text: string | undefined): unknown {
  try {
    return people.parse(JSON.parse(text || '[]'));
  } catch {
    return [];
  }
}

async function start(
  app: App,
  req: Parameters<typeof readObject>[0],
  query: Partial<NewCall>,
): Promise<Reply | { ok: true; id: string; pending?: true }> {
  let call: Call;
  if (/^application\/json\b/.test(req.headers['content-type'] ?? '')) {
    const body = await readObject(req, mostJson);
    if (body instanceof Reply) return body;
    const sent = inOne.safeParse(body);
    if (!sent.success) return refuse(400, 'A call needs its recording as “audio”, in base64, and the “ext” of the file.');
    const { audio, ...call_ } = sent.data;
    call = await keep(app, call_ as Sent, [Buffer.from(audio, 'base64')]);
  } else {
    if (!query.ext) return refuse(400, 'A recording needs the “ext” of its file.');
    const known = query.recordingId && app.store.get('transcript', idOf(query.recordingId));
    if (known) {
      await finished(req.resume());
      return { ok: true, id: known.id };
    }
    call = await keep(app, { ...(query as NewCall), participants: listIn(query.participants) }, req);
  }
  if (!toolsOf(app).ready) return { ok: true, id: call.id, pending: true };
  app.use(callQueue).add(call.id);
  return { ok: true, id: call.id };
}

/** A call that was with somebody else was not this meeting: nothing said in it may reach the meeting's people. */
async function release({ store }: App, { id }: Call, meeting: Activity): Promise<void> {
  const stamps = { reason: 'the call was with another account' };
  await store.patch('transcript', id, { activityId: '', meetingSessionId: '' }, stamps);
  for (const note of await store.find('note', { transcriptId: id })) await store.patch('note', note.id, { activityId: '' }, stamps);
  if (meeting.transcriptId !== id) return;
  const cleared = { transcriptId: undefined, afterPlan: undefined } as object;
  await store.patch('activity', meeting.id, { ...cleared, ...(meeting.heldVia === 'recording' && { heldVia: 'auto' }) }, stamps);
}

/** Puts a call on an account, with its notes and its meeting. */
async function file(app: App, id: string, companyId: string): Promise<Reply | { ok: true; company: string }> {
  const { store } = app;
  const account = accountWith(store, companyId);
  if (!account) return refuse(404, 'That company is not on file any more.');
  const company = account.name;
  const call = await store.patch('transcript', id, { companyId, company });
  if (!call) return gone();
  const place = placeOn(account.type, account);
  for (const note of await store.find('note', { transcriptId: id })) await store.patch('note', note.id, place);
  const meeting = call.activityId ? store.get('activity', call.activityId) : null;
  if (meeting && !accountOf(meeting)) await store.patch('activity', meeting.id, place);
  else if (meeting && accountOf(meeting) !== account.id) await release(app, call, meeting);
  void afterFiling(app, id);
  return { ok: true, company };
}

/** The call's note first, which is quick; the brief takes a while. */
async function afterFiling(app: App, id: string): Promise<void> {
  const steps = app
    .gather('calls')
    .flatMap((hooks) => [
      (call: Transcript) => hooks._txFileTranscriptNote?.(call, { source: 'recording' }, app),
      (call: Transcript) => call.summary && hooks._briefFold?.(call.companyId ?? '', call, app),
      (call: Transcript) => call.summary && hooks._tsJournalCall?.(call, app),
    ]);
  for (const step of steps) {
    try {
      const call = app.store.get('transcript', id);
      if (call) await step(call);
    } catch (error) {
      app.log(`[meetings] after filing the call ${id}: ${reasonOf(error)}`);
    }
  }
}

async function remove(app: App, id: string): Promise<Reply | { ok: true }> {
  const { store } = app;
  const call = store.get('transcript', id);
  if (!call) return gone();
  // The record came from here, but may have been changed since.
  const audio = await recordingOf(app, call.audioPath);
  if (audio) await rm(audio, { force: true });
  await store.remove('transcript', id);
  // They hold every word of it.
  for (const note of await store.find('note', { transcriptId: id }))
    await store.remove('note', note.id, { reason: 'the call was deleted' });
  const meeting = call.activityId ? store.get('activity', call.activityId) : null;
  if (meeting?.transcriptId === id) await store.patch('activity', meeting.id, { transcriptId: undefined } as object, { actor: 'system' });
  return { ok: true };
}

/** With its account as that is called now; the log files calls, too. */
function named<One extends Call>(store: App['store'], call: One): One {
  const name = accountWith(store, call.companyId ?? '')?.name;
  return name ? { ...call, company: name } : call;
}

const id = z.string();
export const callRoutes: Answered[] = [
  answer(transcribeStatus, {}, (_, app) => {
    const job = app.use(transcriptJobs).job();
    return { ok: true, tools: toolsOf(app), job: { ...job, running: job.running || app.use(callQueue).isBusy() } };
  }),
  answer(
    startTranscribing,
    z.object({ ...fields, participants: z.string().optional() }).partial() as z.ZodType<NewCall>,
    (query, app, { req }) => start(app, req, query),
    {
      rawBody: true,
    },
  ),
  answer(retryTranscribing, { id }, async (sent, app) => {
    const call = app.store.get('transcript', sent.id);
    if (!call) return gone();
    const { ready, whisper, install } = toolsOf(app);
    if (!ready) return refuse(412, `Run:  ${whisper ? install.model : install.whisper}`, { missing: true });
    if (!(await recordingOf(app, call.audioPath))) return refuse(404, 'The recording of this call is gone.');
    app.use(callQueue).add(call.id);
    return { ok: true };
  }),
  answer(listCalls, { mode: z.string().optional() }, async ({ mode }, { store, use }) => {
    const sideOf = await use(wall)._wallSideMap();
    const here = (await store.find('transcript')).filter(({ companyId = '' }) => showsIn(sideOf(companyId), mode));
    const calls = here.map(({ text: _text, segments: _segments, audioPath: _path, ...call }) => call);
    return {
      ok: true,
      calls: calls
        .map((call) => named(store, call))
        .toSorted((a, b) => (b.endedAt ?? b.createdAt ?? '').localeCompare(a.endedAt ?? a.createdAt ?? '')),
    };
  }),
  answer(getCall, { id }, (sent, { store }) => {
    const transcript = store.get('transcript', sent.id);
    return transcript ? { ok: true, transcript: named(store, transcript) } : gone();
  }),
  answer(fileCall, { id, companyId: z.string() }, (sent, app) => file(app, sent.id, sent.companyId)),
  answer(deleteCall, { id }, (sent, app) => remove(app, sent.id)),
];

import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { deleteCall, fileCall, getCall, retryTranscribing, transcribeStatus } from '../../shared/calls.ts';
import { _run, transcribe } from './speech-to-text.ts';
import { standInWhisper } from './testing.ts';
import { detectTools } from './tools.ts';

/** A second of sound, as a browser records it. */
function recording(folder: string): Buffer {
  const file = join(folder, 'call.webm');
  if (!existsSync(file)) execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'sine=duration=1', '-c:a', 'libopus', file]);
  return execFileSync('cat', [file]);
}
async function send(app: TestApp, query: object): Promise<{ ok: boolean; id: string; pending?: true; error?: string }> {
  const path = `/api/transcribe/start?${new URLSearchParams({ ext: 'webm', ...query })}`;
  const answer = await app.request(path, {
    method: 'POST',
    headers: { 'content-type': 'audio/webm' },
    body: new Uint8Array(recording(app.dataDir)),
  });
  return (await answer.json()) as Awaited<ReturnType<typeof send>>;
}
const ended = (app: TestApp): Promise<void> =>
  expect.poll(async () => app.api(transcribeStatus, {})).toMatchObject({ job: { running: false } });

test('a call is kept without the speech-to-text, transcribed once that is there, and logs its meeting', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow Foods' });
  await app.store.put('activity', {
    id: 'Act-1',
    activityType: 'meeting',
    subject: 'Prices',
    companyId: 'Comp-1',
    meetingStart: '2026-03-02T10:00:00Z',
    meetingEnd: '2026-03-02T10:30:00Z',
  });
  const sent = await send(app, { title: 'Prices', endedAt: '2026-03-02T10:28:00Z', durationMs: '1500000' });
  expect(sent).toMatchObject({ ok: true, pending: true });
  const early = await app.request('/api/transcribe/retry', { method: 'POST', body: JSON.stringify({ id: sent.id }) });
  expect([early.status, await early.json()]).toMatchObject([412, { error: 'Run:  brew install whisper-cpp' }]);

  await app.saveConfig(standInWhisper(join(app.dataDir, 'tools')));
  expect(await app.api(retryTranscribing, { id: sent.id })).toEqual({ ok: true });
  await ended(app);
  expect(await app.api(getCall, { id: sent.id })).toMatchObject({
    transcript: {
      status: 'done',
      text: 'Good morning, Dana. We can deliver in May.',
      segments: [{ from: 0, at: '00:00:00,000' }, { to: 2000 }],
      companyId: 'Comp-1',
      activityId: 'Act-1',
    },
  });
  expect(app.store.get('activity', 'Act-1')).toMatchObject({
    status: 'done',
    outcome: 'held',
    heldVia: 'recording',
    transcriptId: sent.id,
  });
  expect(await app.store.find('note', { transcriptId: sent.id })).toMatchObject([
    { companyId: 'Comp-1', activityId: 'Act-1', text: 'Prices\nGood morning, Dana.\nWe can deliver in May.' },
  ]);
  await app.close();
});

test('calls that come at once are all transcribed, one after another; one can be filed and deleted with its recording', async () => {
  const app = await startTestApp(features);
  await app.saveConfig(standInWhisper(join(app.dataDir, 'tools')));
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow Foods' });
  const sent = [await send(app, { title: 'One' }), await send(app, { title: 'Two', participants: '[{"name":"Dana"}]' })];
  const inOne = { ext: 'webm', title: 'Three', audio: recording(app.dataDir).toString('base64') };
  const asJson = (body: object): Promise<Response> =>
    app.request('/api/transcribe/start', { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) });
  sent.push((await (await asJson(inOne)).json()) as (typeof sent)[number]);
  expect((await asJson({ ...inOne, ext: '../../x' })).status).toBe(400);
  await ended(app);
  expect(sent.map(({ id }) => app.store.get('transcript', id)?.status)).toEqual(['done', 'done', 'done']);

  const id = sent[1]?.id ?? '';
  expect(await app.api(fileCall, { id, companyId: 'Comp-1' })).toEqual({ ok: true, company: 'Harlow Foods' });
  await expect.poll(() => app.store.find('note', { transcriptId: id })).toMatchObject([{ companyId: 'Comp-1' }]);
  await app.store.put('partner', { id: 'Partner-1', name: 'Brunvoll' });
  expect(await app.api(fileCall, { id: sent[0]?.id ?? '', companyId: 'Partner-1' })).toEqual({ ok: true, company: 'Brunvoll' });
  // The data folder was copied from a computer where it lay elsewhere.
  const copied = { audioPath: `/Users/ann/Library/zovira/calls/${id}.webm`, text: '', status: 'failed' } as const;
  await app.store.patch('transcript', id, copied);
  expect(await app.api(retryTranscribing, { id })).toEqual({ ok: true });
  await ended(app);
  expect(app.store.get('transcript', id)).toMatchObject({ status: 'done', text: expect.stringContaining('May') });

  const elsewhere = join(app.dataDir, 'elsewhere.txt');
  writeFileSync(elsewhere, 'kept');
  await app.store.patch('transcript', sent[0]?.id ?? '', { audioPath: elsewhere });
  for (const call of sent) expect(await app.api(deleteCall, { id: call.id })).toEqual({ ok: true });
  expect([existsSync(elsewhere), readdirSync(join(app.dataDir, 'calls'))]).toEqual([true, [`${sent[0]?.id}.webm`]]);
  await app.close();
});

test('a call filed on another account leaves the meeting it was taken for, and takes its words along when it is deleted', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await app.saveConfig(standInWhisper(join(app.dataDir, 'tools')));
  for (const id of ['Harlow', 'Orlick']) await store.put('company', { id, companyName: id });
  const times = { activityType: 'meeting', meetingStart: '2026-03-02T10:00:00Z', meetingEnd: '2026-03-02T10:30:00Z' };
  await store.put('activity', { id: 'Act-1', companyId: 'Harlow', ...times });
  await store.put('activity', { id: 'Act-2', entityType: 'lead', entityId: 'Lead-1', ...times });
  const recordingId = crypto.randomUUID();
  const call = { endedAt: '2026-03-02T10:28:00Z', durationMs: '1500000', recordingId };
  const { id } = await send(app, call);
  // The answer was lost: it comes again.
  expect((await send(app, call)).id).toBe(id);
  const ofLead = await send(app, { activityId: 'Act-2' });
  await ended(app);
  expect(store.getAll('transcript')).toHaveLength(2);
  expect(await store.find('note', { transcriptId: ofLead.id })).toMatchObject([{ entityType: 'lead', entityId: 'Lead-1' }]);
  expect(await app.api(getCall, { id })).toMatchObject({ transcript: { company: 'Harlow', activityId: 'Act-1' } });

  await app.api(fileCall, { id, companyId: 'Orlick' });
  expect(store.get('activity', 'Act-1')).toMatchObject({ companyId: 'Harlow', heldVia: 'auto' });
  expect(store.get('activity', 'Act-1')).not.toHaveProperty('transcriptId');
  expect(await store.find('note', { transcriptId: id })).toMatchObject([{ companyId: 'Orlick', activityId: '' }]);
  await app.api(deleteCall, { id });
  expect(await store.find('note', { transcriptId: id })).toEqual([]);
  await app.close();
});

test('a recording that was downloaded is of the day on which it was made, and of no meeting of today', async () => {
  const app = await startTestApp(features);
  await app.saveConfig(standInWhisper(join(app.dataDir, 'tools')));
  const now = Date.now();
  const [meetingStart, meetingEnd] = [now - 1_800_000, now].map((at) => new Date(at).toISOString());
  await app.store.put('activity', { id: 'today', activityType: 'meeting', companyId: 'Harlow', meetingStart, meetingEnd });
  const file = join(app.dataDir, 'zoom.m4a');
  const made = ['-metadata', 'creation_time=2026-03-02T10:00:00Z'];
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'sine=duration=2', ...made, file]);
  const body = JSON.stringify({ ext: 'm4a', audio: readFileSync(file, 'base64'), endedAt: meetingEnd });
  const sent = await app.request('/api/transcribe/start', { method: 'POST', headers: { 'content-type': 'application/json' }, body });
  const { id } = (await sent.json()) as { id: string };
  await ended(app);
  expect(app.store.get('transcript', id)).toMatchObject({ status: 'done', endedAt: '2026-03-02T10:00:02.000Z', activityId: '' });
  expect(app.store.get('activity', 'today')).not.toHaveProperty('transcriptId');
  await app.close();
});

test('what can’t be transcribed says why, and a program that hangs is ended', async () => {
  const app = await startTestApp([]);
  const audio = join(app.dataDir, 'call.webm');
  recording(app.dataDir);
  const run = (way: Parameters<typeof standInWhisper>[1]): ReturnType<typeof transcribe> =>
    transcribe(detectTools(standInWhisper(join(app.dataDir, 'tools'), way) as never, app.dataDir), audio);
  expect(await run('prints')).toEqual({ text: 'Good morning, Dana. We can deliver in May.', segments: [] });
  await expect(run('hears nothing')).rejects.toThrow('whisper produced no text. Is the audio silent, or not speech?');
  await expect(run('fails')).rejects.toThrow(/exited 3: error: failed to read the audio$/);
  writeFileSync(join(app.dataDir, 'broken.m4a'), 'no sound');
  const broken = transcribe(detectTools(standInWhisper(join(app.dataDir, 'tools')) as never, app.dataDir), join(app.dataDir, 'broken.m4a'));
  await expect(broken).rejects.toThrow(/^No sound could be read from this recording\.(?!.*libsw)/s);
  const { whisperBin } = standInWhisper(join(app.dataDir, 'tools'), 'never ends');
  await expect(_run(whisperBin, [], undefined, { whole: 60_000, silent: 300 })).rejects.toThrow('did not end in time');
  const gone = detectTools({ whisperBin: '/nowhere/whisper', whisperModel: '/nowhere/model' } as never, app.dataDir);
  expect([gone.ready, gone.models]).toEqual([false, []]);
  await expect(transcribe({ whisper: whisperBin, model: 'm', ffmpeg: '' }, audio)).rejects.toThrow('ffmpeg is not installed');
  await app.close();
});

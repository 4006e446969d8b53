import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const recording = await import('./calls/recording.ts');
const { _txFindVirtualInput, chosenInput } = recording;
const { guessOf } = await import('./calls/transcript.ts');

const offer = {
  sessionId: 's1',
  app: 'Zoom',
  title: 'Prices',
  activityId: '',
  companyId: '',
  participants: [{ name: 'Dana' }, { name: 'Bo' }],
};
const toast = (id: string): HTMLElement | null => document.querySelector(`#${id}:not(.out)`);
const words = (id: string): string => toast(id)?.querySelector('.toast-msg')?.textContent ?? '';
const close = (id: string): unknown => toast(id)?.querySelector<HTMLElement>('[aria-label=Close]')?.click();
const noes = (): unknown[] => asked.flatMap(({ path, body }) => (path === '/api/meeting/record-decline' ? [body] : []));

beforeEach(() => {
  for (const old of document.querySelectorAll('.toast, dialog')) old.remove();
  asked.length = 0;
  answers['/api/meeting/record-decline'] = { ok: true, offer: true };
});

test('a meeting is offered once; only the user’s own close is a no, and the one that ends all offers is said', async () => {
  on._zvMeetingOffer(offer);
  expect(words('zvMeetOffer')).toBe(
    'Zoom · Dana, Bo · not on the calendar. Record both sides? Transcribed on this Mac; nothing leaves it.',
  );
  on._zvMeetingRenamed({ sessionId: 's1', title: 'Prices again' });
  on._zvMeetingEnded({ ...offer, companyName: '', logged: false, pending: false, durationMin: 3 });
  expect([toast('zvMeetOffer'), noes()]).toEqual([null, []]);
  on._zvMeetingOffer(offer);
  expect(toast('zvMeetOffer')).toBeNull();

  on._zvMeetingOffer({ ...offer, sessionId: 's2', activityId: 'a', companyName: 'Harlow' });
  expect(words('zvMeetOffer')).toMatch(/^Harlow · Dana, Bo\. Record/);
  answers['/api/meeting/record-decline'] = { ok: true, offer: false };
  close('zvMeetOffer');
  expect(noes()).toMatchObject([{ sessionId: 's2', scope: 'meeting' }]);
  await expect.poll(() => document.querySelector('.toast.success .toast-title')?.textContent).toBe('I will stop offering to record');
  answers['/api/meeting/record-prefs'] = { ok: true, offer: false, declined: 1 };
  on._zvMeetingOffer({ ...offer, sessionId: 's3' });
  expect(toast('zvMeetOffer')).toBeNull();
  // Turned on again in the settings of another window.
  answers['/api/meeting/record-prefs'] = { ok: true, offer: true, declined: 1 };
  on._zvMeetingOffer({ ...offer, sessionId: 's3' });
  await expect.poll(() => toast('zvMeetOffer')).not.toBeNull();
});

test('a switch that is turned before the settings are read stays as it was turned', async () => {
  const late = Promise.withResolvers<void>();
  const path = '/api/meeting/record-prefs';
  const stored = { ok: true, offer: false, declined: 0 };
  answers[path] = async (sent?: { offer: boolean }) => {
    const now = { ...Object.assign(stored, sent) };
    if (!sent) await late.promise;
    return now;
  };
  const place = document.body.appendChild(document.createElement('div'));
  const opening = on._meetSettingsOpen(place);
  await expect.poll(() => asked.some((one) => one.path === path)).toBe(true);
  const box = place.querySelector<HTMLInputElement>('#cfgMeetRecordOffer')!;
  box.click();
  late.resolve();
  await opening;
  await expect.poll(() => stored.offer).toBe(true);
  expect(box.checked).toBe(true);
  place.remove();
});

test('what another window records is not offered here', async () => {
  const live = ['r1', 'r2'].map((id) => ({ id, app: 'Zoom', title: id, activityId: 'a', companyId: '', onCalendar: false }));
  answers['/api/meeting/live'] = { ok: true, recordOffer: true, live, pending: [] };
  const recorded = Promise.withResolvers<void>();
  void navigator.locks.request('call meeting r1', () => recorded.promise);
  await on._zvMeetLivePoll();
  expect(toast('zvMeetOffer')?.textContent).toContain('r2 is starting');
  recorded.resolve();
});

test('what was answered in another window is not asked here any more', async () => {
  const one = { id: 'w1', app: 'Zoom', title: 'Prices', companyId: '' };
  const pending = [{ ...one, id: 'w2', companyName: '', durationMin: 9 }];
  answers['/api/meeting/live'] = { ok: true, recordOffer: true, live: [{ ...one, activityId: '', onCalendar: false }], pending };
  await on._zvMeetLivePoll();
  await on._zvMeetLivePoll();
  expect([toast('zvMeetOffer'), toast('zvMeetPending_w2')]).not.toContain(null);
  answers['/api/meeting/live'] = { ok: true, recordOffer: true, live: [], pending: [] };
  await on._zvMeetLivePoll();
  expect([toast('zvMeetOffer'), toast('zvMeetPending_w2'), noes()]).toEqual([null, null, []]);
});

test('a call that was on no calendar is asked about until the server has the answer', async () => {
  const pending = [{ id: "s'4", app: 'Zoom', title: '<b>Who</b>', companyId: '', companyName: '', durationMin: 12 }];
  answers['/api/meeting/live'] = { ok: true, recordOffer: true, live: [], pending };
  await on._zvMeetLivePoll();
  await on._zvMeetLivePoll();
  expect(document.querySelectorAll('[id^=zvMeetPending_]')).toHaveLength(1);
  expect(toast('zvMeetPending_s4')?.textContent).toContain('<b>Who</b>');
  const press = (): void =>
    [...(toast('zvMeetPending_s4')?.querySelectorAll('button') ?? [])].find((one) => one.textContent.includes('Log it'))?.click();
  press();
  await expect.poll(() => document.querySelector('.toast.error')?.textContent).toContain('Could not save that');
  expect(toast('zvMeetPending_s4')).not.toBeNull();
  answers['/api/meeting/confirm'] = { ok: true, logged: true };
  press();
  await expect.poll(() => toast('zvMeetPending_s4')).toBeNull();
  expect(asked.findLast(({ path }) => path === '/api/meeting/confirm')?.body).toEqual({ sessionId: "s'4", log: true });
});

test('the other side comes from the chosen device, else from one that carries the system’s sound', async () => {
  const inputs = ['Built-in', 'BlackHole 2ch', 'USB mic'].map((label, at) => ({ kind: 'audioinput', label, deviceId: `d${at}` }));
  const listed = vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue(inputs as MediaDeviceInfo[]);
  const found = async (chosen: string): Promise<string | undefined> => {
    localStorage.setItem(chosenInput, chosen);
    return (await _txFindVirtualInput())?.label;
  };
  expect([await found('d2'), await found('gone'), await found('')]).toEqual(['USB mic', 'BlackHole 2ch', 'BlackHole 2ch']);
  listed.mockRejectedValue(new Error('no'));
  expect(await found('d2')).toBeUndefined();
});

test('a microphone that drops out is replaced in the same recording; one that was recorded alone ends it, which is said', async () => {
  answers['/api/transcribe/start'] = { ok: true, id: 'c', pending: true };
  const microphones: MediaStream[] = [];
  const sound = async (): Promise<MediaStream> => new AudioContext().createMediaStreamDestination().stream;
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    microphones.push(await sound());
    return microphones.at(-1)!;
  });
  const shared = vi.spyOn(navigator.mediaDevices, 'getDisplayMedia').mockImplementation(sound);
  const drop = (): void => {
    const [track] = microphones.at(-1)!.getTracks();
    track?.stop();
    track?.dispatchEvent(new Event('ended'));
  };
  await on._txToggleRecord();
  expect(words('zvMeetRec')).toBe('It goes on until you stop it.');
  drop();
  await expect.poll(() => microphones.length).toBe(2);
  await expect.poll(() => recording._txCap?.mic).toBe(microphones[1]);
  expect([recording._txRec?.state, toast('txMicDrop')]).toEqual(['recording', null]);
  recording._txRec?.stop();
  await expect.poll(() => recording._txRec).toBeUndefined();

  shared.mockRejectedValue(new Error('refused'));
  await new Promise((done) => setTimeout(done, 900));
  await on._txToggleRecord();
  drop();
  await expect.poll(() => toast('txMicDrop')?.textContent).toContain('The recording ended');
});

test.each([
  [{ company: 'Harlow', title: 'Marsvik — hall' }, 'Harlow'],
  [{ title: 'Marsvik — second hall' }, 'Marsvik'],
  [{ title: 'Marsvik | Microsoft Teams' }, 'Marsvik'],
  [{ title: 'Call on Mar 5', participants: [{ name: 'Dana', side: 'them' }] }, ''],
  [{ participants: ['Me', { name: 'Dana', side: 'them' }] }, 'Dana'],
])('%j seems to have been with "%s"', (call, guess) => {
  expect(guessOf({ id: 'c', ...call })).toBe(guess);
});

test('a call with somebody new is filed under a company that is made for it', async () => {
  answers['/api/entity-search'] = { ok: true, results: [] };
  answers['/api/transcript/get'] = { ok: true, transcript: { id: 'c', company: 'Harlow Marine' } };
  answers['POST /api/entity/company'] = { ok: true, id: 'new', record: {} };
  answers['POST /api/transcript/file'] = { ok: true, company: 'Harlow Marine' };
  const filing = on._txFile('c');
  await expect.poll(() => document.querySelector('[role=option]')?.textContent ?? '').toContain('Create “Harlow Marine”');
  document.querySelector<HTMLElement>('[role=option]')!.click();
  await filing;
  const sent = (path: string): unknown => asked.find((one) => one.path === path)?.body;
  expect([sent('/api/entity/company'), sent('/api/transcript/file')]).toMatchObject([
    { record: { name: 'Harlow Marine' } },
    { id: 'c', companyId: 'new' },
  ]);
});

test('a call’s window shows what was read in it and the words as they are; another takes its place', async () => {
  const segments = [{ from: 0, to: 1, at: '00:00:09,000', text: '<i>May</i>' }];
  const transcript = {
    id: 'c',
    title: 'Prices',
    createdAt: '2026-03-02T10:00:00Z',
    durationMs: 89_000,
    status: 'done',
    risks: ['Late'],
    objections: [],
    segments,
  };
  answers['/api/transcript/get'] = { ok: true, transcript };
  await on._txOpen('c');
  await on._txOpen('c');
  const [shown, more] = document.querySelectorAll('#zvShowModal');
  expect([more, shown?.querySelector('p')?.textContent]).toEqual([undefined, expect.stringMatching(/^Mar \d, 2026, .+ · 1 min$/)]);
  expect([...(shown?.querySelectorAll('h3') ?? [])].map(({ textContent }) => textContent)).toEqual(['Risks', 'Transcript']);
  expect(shown?.querySelector('#txModalPre')?.textContent).toBe('[00:00:09] <i>May</i>');
  (shown as HTMLElement).click();
  await expect.poll(() => document.querySelector('#zvShowModal')).toBeNull();
});

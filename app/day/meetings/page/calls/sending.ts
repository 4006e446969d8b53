import { ask, askWith } from '#core/page/ask.ts';
import { handOver } from '#core/page/download.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { forgetCall, leftBehind } from './kept-recordings.ts';
import { retryTranscribing, startTranscribing, transcribeStatus } from '../../shared/calls.ts';

/** What is known of the meeting that a recording belongs to. */
export interface MeetingContext {
  title?: string;
  companyId?: string;
  participants?: { name: string }[];
  activityId?: string;
  sessionId?: string;
}
export interface CallContext extends MeetingContext {
  /** In milliseconds. */
  endedAt?: number;
  durationMs?: number;
}
interface Unsent {
  /** The browser keeps it, too, under this id. */
  id: string;
  audio: Blob;
  ext: string;
  title: string;
  context: CallContext;
  isOnItsWay?: boolean;
}
/** Calls that the server has not taken yet, by a number of the page's own. */
export const unsent: Map<number, Unsent> = new Map();
let sent = 0;

export const say = (words: string): void => drawInto('txProgress', html`${words}`);

/** Has a call kept and transcribed. One that can't be sent stays here until it can. */
export async function _txSend(audio: Blob, ext: string, title: string, extra: CallContext = {}, id: string = ''): Promise<void> {
  const key = ++sent;
  unsent.set(key, { id, audio, ext, title, context: extra });
  await _txSendAgain(key);
}

export async function _txSendAgain(key: number): Promise<void> {
  const kept = unsent.get(key);
  if (!kept || kept.isOnItsWay) return;
  kept.isOnItsWay = true;
  const { id, audio, ext, title, context } = kept;
  const { companyId, participants = [], activityId, sessionId, endedAt, durationMs } = context;
  say('Uploading…');
  const answer = await askWith(
    startTranscribing,
    {
      ext,
      title,
      ...(companyId && { companyId }),
      ...(participants.length && { participants: JSON.stringify(participants) }),
      ...(activityId && { activityId }),
      ...(sessionId && { meetingSessionId: sessionId }),
      ...(endedAt && { endedAt: new Date(endedAt).toISOString() }),
      ...(durationMs && { durationMs }),
      ...(id && { recordingId: id }),
    },
    audio,
  );
  kept.isOnItsWay = false;
  if (!answer.ok) {
    say('');
    on.showToast({
      kind: 'error',
      persistent: true,
      title: 'Could not transcribe',
      msg: `${answer.error || 'No reason was given.'} The recording is kept on this computer.`,
      actions: [
        { label: 'Send it again', js: call('_txSendAgain', key) },
        { label: 'Save the file', js: call('_txSaveUnsent', key) },
      ],
    });
    return void on._txLoad();
  }
  unsent.delete(key);
  if (id) await forgetCall(id).catch(() => {});
  void on._txLoad();
  if (!answer.pending) return _txPoll();
  say('');
  on.showToast({
    kind: 'warning',
    title: 'Recording saved — not transcribed yet',
    msg: 'Your call is safe on disk. Install whisper.cpp (below), then press Transcribe on it.',
    duration: 9000,
  });
  await on._txStatus();
}

/** Saves the recordings that a crash or the end of the app cut short. */
export async function _txSendLeft(): Promise<void> {
  for (const { id, audio, ext, title, context } of await leftBehind().catch(() => [])) {
    on.showToast({ kind: 'info', title: `The recording of “${title}” was cut short`, msg: 'What there is of it is being saved.' });
    await _txSend(audio, ext, title, context, id);
  }
}

/** Hands the user the recording itself. */
export function _txSaveUnsent(key: number): void {
  const kept = unsent.get(key);
  if (kept) handOver(`${kept.title.replace(/[\\/:*?"<>|]+/g, '-')}.${kept.ext}`, kept.audio);
}

export async function _txUpload(input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  if (!file) return;
  // The same file can be chosen again.
  input.value = '';
  const [, stem = file.name, ext = 'webm'] = /^(.+)\.([^.]+)$/.exec(file.name) ?? [];
  const title = await _zvAskP('What was this call?', stem);
  if (title === null) return;
  // A recorder writes the file until the call ends.
  await _txSend(file, ext.toLowerCase(), title || file.name, { endedAt: file.lastModified });
}

let follows = false;
const wait = (ms: number): Promise<void> => new Promise((done) => void setTimeout(done, ms));

/** Follows the job on screen until it ends. */
export async function _txPoll(): Promise<void> {
  if (follows) return;
  follows = true;
  try {
    for (await wait(800); ; await wait(900)) {
      const answer = await ask(transcribeStatus, {});
      if (!answer.ok) return say('');
      const { running, phase, pct, error, unread } = answer.job;
      if (running) {
        say(phase === 'converting' ? 'Converting the audio…' : phase === 'extracting' ? 'Reading the call…' : `Transcribing… ${pct || 0}%`);
        continue;
      }
      say('');
      if (error) on.showToast({ kind: 'error', title: 'Transcription failed', msg: error });
      else if (unread)
        on.showToast({ kind: 'warning', title: 'Call transcribed', msg: `It was not summarized: ${unread}`, duration: 9000 });
      else if (phase === 'done')
        on.showToast({ kind: 'success', title: 'Call transcribed', msg: 'Filed, summarised and indexed — without leaving this Mac.' });
      return void on._txLoad();
    }
  } finally {
    follows = false;
  }
}

/** Transcribes a recording that was only kept. */
export async function _txRetry(id: string): Promise<void> {
  say('Starting…');
  const answer = await ask(retryTranscribing, { id });
  if (answer.ok) {
    void on._txLoad();
    return _txPoll();
  }
  say('');
  const isMissing = 'missing' in answer;
  on.showToast({ kind: 'error', title: isMissing ? 'whisper.cpp still is not installed' : 'Could not transcribe', msg: answer.error });
  if (isMissing) await on._txStatus();
}

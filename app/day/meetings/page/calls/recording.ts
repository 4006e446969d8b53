import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { kept } from '#core/page/kept.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { claim, keepPiece, type KeptCall } from './kept-recordings.ts';
import type { MeetingContext } from './sending.ts';

/** The audio input that the user chose to carry the far side; it wins over any guess. */
export const chosenInput = 'zovira_tx_sysdevice';
/** Devices that feed the system's own output back as an input. */
export const _TX_VIRTUAL_RE: RegExp = new RegExp(
  rawLines`
    blackhole|loopback|soundflower|vb-?(?:audio|cable)|virtual|aggregate|stereo mix|what u hear|voicemeeter|monitor of|zoomaudio|
    teams audio
  `,
  'i',
);
const format = 'audio/webm;codecs=opus';
/** Speech needs no more, and an hour takes 30 MB. */
const bitsPerSecond = 64_000;
/** So much of a call is lost at the most. */
const pieceMs = 5000;

export interface Capture {
  stream: MediaStream;
  bothSides: boolean;
  /** To be stopped when the recording ends. */
  tracks: MediaStream[];
  ctx?: AudioContext;
  /** What is recorded; it never ends, whatever happens to its inputs. */
  dest?: MediaStreamAudioDestinationNode;
  sysNode?: MediaStreamAudioSourceNode;
  mic?: MediaStream;
  /** The device that brings the far side; empty when it comes with a screen capture. */
  via?: string;
}

/** The recorder, its capture and its start. The desktop shell reads `_txRec`, too. */
export let _txRec: MediaRecorder | undefined;
export let _txCap: Capture | undefined;
export let _txT0 = 0;
/** The meeting that is recorded; nothing for a recording that was started by hand. */
export let _zvMeetCtx: MeetingContext | undefined;

export function forMeeting(context: MeetingContext | undefined): void {
  _zvMeetCtx = context;
}
export const isRecording = (): boolean => _txRec?.state === 'recording';
const stopAll = (streams: readonly MediaStream[]): void => streams.forEach((stream) => stream.getTracks().forEach((track) => track.stop()));

export async function audioInputs(): Promise<MediaDeviceInfo[]> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.filter(({ kind, label }) => kind === 'audioinput' && label);
}

/** The input to use as the far side. */
export async function _txFindVirtualInput(): Promise<MediaDeviceInfo | null> {
  try {
    const inputs = await audioInputs();
    const chosen = kept(chosenInput);
    return inputs.find(({ deviceId }) => deviceId === chosen) ?? inputs.find(({ label }) => _TX_VIRTUAL_RE.test(label)) ?? null;
  } catch {
    return null;
  }
}

/** The sound of the other apps. It comes only with a picture, which is thrown away unseen. */
async function captureSystem(): Promise<MediaStream | undefined> {
  const shared = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: true });
  for (const track of shared.getVideoTracks()) {
    track.stop();
    shared.removeTrack(track);
  }
  return shared.getAudioTracks().length ? shared : undefined;
}

async function farSide(): Promise<{ stream: MediaStream; via: string } | undefined> {
  const input = await _txFindVirtualInput();
  try {
    const audio = { deviceId: { exact: input?.deviceId ?? '' }, echoCancellation: false, noiseSuppression: false, autoGainControl: false };
    if (input) return { stream: await navigator.mediaDevices.getUserMedia({ audio }), via: input.label };
  } catch {
    // The screen's sound may do.
  }
  const stream = await captureSystem().catch(() => undefined);
  return stream && { stream, via: '' };
}

/** The microphone with the other side of the call, or alone where that can't be had. */
export async function _txCaptureBothSides(): Promise<Capture> {
  const mic = await navigator.mediaDevices.getUserMedia({ audio: true }).catch(() => {
    throw new Error('Microphone permission is required (System Settings → Privacy → Microphone).');
  });
  const far = await farSide();
  if (!far) return { stream: mic, bothSides: false, tracks: [mic] };
  const ctx = new AudioContext();
  const dest = ctx.createMediaStreamDestination();
  ctx.createMediaStreamSource(mic).connect(dest);
  const sysNode = ctx.createMediaStreamSource(far.stream);
  sysNode.connect(dest);
  return { stream: dest.stream, bothSides: true, tracks: [mic, far.stream], ctx, dest, sysNode, mic, via: far.via };
}

/** Tells the user when the other side can't be heard any more. */
export function _txWatchDrop(system: MediaStream, isDevice: boolean): void {
  for (const track of system.getTracks()) {
    track.addEventListener(
      'ended',
      () => {
        // One that was replaced is of no interest.
        if (!isRecording() || !_txCap?.tracks.includes(system)) return;
        _txCap.bothSides = false;
        on.showToast({
          id: 'txAudioDrop',
          kind: 'warning',
          persistent: true,
          title: 'The call audio dropped out',
          msg: isDevice
            ? 'The audio device carrying the call stopped feeding in — check it is still your output device. Still recording your microphone.'
            : 'Screen sharing takes the system-audio tap with it. Still recording — but only your microphone until this is reconnected.',
          actionLabel: 'Reconnect call audio',
          onclickJs: call('_txReattachSysAudio'),
        });
      },
      { once: true },
    );
  }
}

/** Takes the other side in again, into the same recording. */
export async function _txReattachSysAudio(): Promise<void> {
  const cap = _txCap;
  if (!cap?.ctx || !cap.dest || !cap.mic)
    return void on.showToast({ kind: 'info', title: 'Nothing to reconnect', msg: 'That recording has already finished.' });
  if (!isRecording()) return void on.showToast({ kind: 'info', title: 'Not recording', msg: 'Start a recording first.' });
  try {
    const system = await captureSystem();
    if (!system) throw new Error('macOS handed back a stream with no audio in it.');
    // The recording may have ended while the user chose what to share.
    if (cap !== _txCap) return stopAll([system]);
    cap.sysNode?.disconnect();
    stopAll(cap.tracks.filter((stream) => stream !== cap.mic));
    cap.sysNode = cap.ctx.createMediaStreamSource(system);
    cap.sysNode.connect(cap.dest);
    Object.assign(cap, { bothSides: true, tracks: [cap.mic, system], via: '' });
    _txWatchDrop(system, false);
    on.dismissToast('txAudioDrop');
    on.showToast({
      kind: 'success',
      title: 'Call audio reconnected',
      msg: 'Both sides are being captured again. The recording never stopped.',
    });
  } catch (error) {
    on.showToast({
      kind: 'error',
      persistent: true,
      title: 'Could not reconnect the call audio',
      msg: `${(error as Error).message} Still recording your microphone.`,
    });
  }
}

/** Headphones that run out take the microphone along. The one that is there now goes on in the same recording. */
export async function _txReattachMic(): Promise<void> {
  const cap = _txCap;
  if (!cap?.ctx || !cap.dest || !isRecording()) return on.dismissToast('txMicDrop');
  const mic = await navigator.mediaDevices.getUserMedia({ audio: true }).catch(() => undefined);
  if (cap !== _txCap) return mic && stopAll([mic]);
  if (!mic)
    return void on.showToast({
      id: 'txMicDrop',
      kind: 'warning',
      persistent: true,
      title: 'Your microphone dropped out',
      msg: 'Still recording, but only the other side until a microphone is connected.',
      actionLabel: 'Use it again',
      onclickJs: call('_txReattachMic'),
    });
  cap.ctx.createMediaStreamSource(mic).connect(cap.dest);
  cap.tracks = [mic, ...cap.tracks.filter((stream) => stream !== cap.mic)];
  cap.mic = mic;
  watchMicrophone(mic);
  on.dismissToast('txMicDrop');
}
function watchMicrophone(mic: MediaStream): void {
  mic.getTracks()[0]?.addEventListener('ended', () => void _txReattachMic(), { once: true });
}

/** A recording of the microphone alone ends with it, while the user still talks. */
function tellCutOff(meeting: MeetingContext | undefined): void {
  on.showToast({
    id: 'txMicDrop',
    kind: 'warning',
    persistent: true,
    title: 'The recording ended: your microphone dropped out',
    msg: 'What was said until then is kept. If the call still goes on, record the rest of it.',
    actionLabel: 'Record the rest',
    onclickJs: call(meeting ? '_zvMeetRecordStart' : '_txToggleRecord'),
  });
}

const two = (figure: number): string => String(figure).padStart(2, '0');

/** The running clock of the recording, wherever it is on screen. */
export function _txTick(): void {
  if (!document.getElementById('txRecTime') || !isRecording()) return;
  const seconds = Math.floor((Date.now() - _txT0) / 1000);
  drawInto('txRecTime', html`● ${two(Math.floor(seconds / 60))}:${two(seconds % 60)}`);
  setTimeout(_txTick, 500);
}

const named = localFormat('en', { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });

async function start(): Promise<void> {
  const cap = await _txCaptureBothSides();
  await record(cap).catch((error: unknown) => {
    // The microphone must not stay on for nobody.
    stopAll(cap.tracks);
    throw error;
  });
}

/** Nobody forgets a recording that they began by hand, whichever screen they went on to. */
function showRunning(): void {
  on.showToast({
    id: 'zvMeetRec',
    kind: 'success',
    persistent: true,
    title: '● Recording a call',
    msg: 'It goes on until you stop it.',
    actionLabel: 'Stop now',
    onclickJs: call('_txToggleRecord'),
  });
}

async function record(cap: Capture): Promise<void> {
  const recorder = new MediaRecorder(cap.stream, {
    ...(MediaRecorder.isTypeSupported(format) && { mimeType: format }),
    audioBitsPerSecond: bitsPerSecond,
  });
  const id = crypto.randomUUID();
  await claim(id);
  const pieces: Blob[] = [];
  recorder.addEventListener('dataavailable', ({ data }) => {
    if (!data.size) return;
    const at = pieces.push(data);
    keepPiece({ ...callOf(recorder), id, audio: data }, at).catch(() => {});
  });
  recorder.addEventListener('stop', () => ended(recorder, cap, { id, pieces }));
  recorder.start(pieceMs);
  [_txRec, _txCap, _txT0] = [recorder, cap, Date.now()];
  on.dismissToast('txMicDrop');
  if (cap.mic) watchMicrophone(cap.mic);
  if (!_zvMeetCtx) showRunning();
  if (cap.bothSides) cap.tracks.filter((stream) => stream !== cap.mic).forEach((stream) => _txWatchDrop(stream, Boolean(cap.via)));
  else
    on.showToast({
      kind: 'warning',
      title: 'Recording your microphone only',
      msg: 'The other side could not be captured. Use the speakers, or choose the device that carries the call under Calls.',
      duration: 9000,
    });
}

/** What is known of the call that is being recorded. */
function callOf({ mimeType }: MediaRecorder): Pick<KeptCall, 'ext' | 'title' | 'context'> {
  const ext = /^\w+\/(\w+)/.exec(mimeType)?.[1] ?? 'webm';
  const title = _zvMeetCtx?.title || `Call on ${named.format(_txT0)}`;
  return { ext, title, context: { ..._zvMeetCtx, endedAt: Date.now(), durationMs: Date.now() - _txT0 } };
}

function ended(recorder: MediaRecorder, cap: Capture, { id, pieces }: { id: string; pieces: Blob[] }): void {
  const isCutOff = cap.stream.getTracks().every(({ readyState }) => readyState === 'ended');
  stopAll(cap.tracks);
  void cap.ctx?.close();
  on.dismissToast('txAudioDrop');
  on.dismissToast('txMicDrop');
  on.dismissToast('zvMeetRec');
  if (isCutOff) tellCutOff(_zvMeetCtx);
  const { ext, title, context } = callOf(recorder);
  _txRec = _txCap = _zvMeetCtx = undefined;
  on._txShowRecording();
  void on._txSend(new Blob(pieces, { type: recorder.mimeType }), ext, title, context, id);
}

let starting: Promise<void> | undefined;
/** The second half of a double click would undo the first: it would end a recording, or begin one that nobody wants. */
const doubleClickMs = 800;
let pressedAt = -Infinity;

/** Starts a recording, or ends the one that runs and has it transcribed. */
export async function _txToggleRecord(): Promise<void> {
  if (performance.now() - pressedAt < doubleClickMs) return starting;
  pressedAt = performance.now();
  if (isRecording()) return _txRec?.stop();
  starting ??= start()
    .catch((error: Error) => void on.showToast({ kind: 'error', title: 'Could not record', msg: error.message }))
    .finally(() => (starting = undefined));
  await starting;
  on._txShowRecording();
}

// What was said so far would go with the window.
addEventListener('beforeunload', (event) => {
  if (isRecording()) event.preventDefault();
});

import { kept } from '#core/page/kept.ts';
import { inbox } from '../state.ts';

type Tone = [hertz: number, start: number, seconds: number, wave: OscillatorType];

const chime: Tone[] = [
  [660, 0, 0.14, 'sine'],
  [988, 0.13, 0.22, 'sine'],
];
const sounds = new Map<string, Tone[]>([
  ['ding', [[880, 0, 0.18, 'sine']]],
  ['pop', [[420, 0, 0.09, 'triangle']]],
  [
    'bell',
    [
      [1320, 0, 0.55, 'sine'],
      [1980, 0.02, 0.4, 'sine'],
    ],
  ],
  [
    'knock',
    [
      [180, 0, 0.08, 'square'],
      [150, 0.11, 0.09, 'square'],
    ],
  ],
]);
const silent = new Set(['', 'none', 'off']);
/** An exponential ramp can neither start nor end at 0. */
const unheard = 0.0001;

let _zvAudioCtx: AudioContext | undefined;

function play(audio: AudioContext, [frequency, offset, seconds, type]: Tone): void {
  const start = audio.currentTime + offset;
  const [oscillator, volume] = [new OscillatorNode(audio, { frequency, type }), new GainNode(audio)];
  volume.gain
    .setValueAtTime(unheard, start)
    .exponentialRampToValueAtTime(0.2, start + 0.012)
    .exponentialRampToValueAtTime(unheard, start + seconds);
  oscillator.connect(volume).connect(audio.destination);
  oscillator.start(start);
  oscillator.stop(start + seconds + 0.03);
}

/** Plays the named sound, or the one that the user chose for new mail. No sound is ever an error. */
export function _playNotifySound(name: string = inbox._zvCfgCache?.notifySound || kept('zovira_notify_sound') || 'chime'): void {
  if (silent.has(name)) return;
  try {
    const audio = (_zvAudioCtx ??= new AudioContext());
    // A page may be refused sound until it was clicked once.
    if (audio.state === 'suspended') audio.resume().catch(() => {});
    for (const tone of sounds.get(name) ?? chime) play(audio, tone);
  } catch (error) {
    console.warn('[inbox] no sound:', error);
  }
}

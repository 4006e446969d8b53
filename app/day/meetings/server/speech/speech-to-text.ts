import { spawn } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { reasonOf } from '#core/server/trouble.ts';
import type { Segment, TranscriptJob } from '#book/memory/shared/transcript.ts';
import type { SpeechTools } from '../../shared/calls.ts';

const minute = 60_000;
/** How long a program may run in all, and without a word. */
interface Patience {
  whole: number;
  silent: number;
}
/** A slow computer needs about as long as the call took, and tells its progress in steps of five percent. */
const limits: Record<'convert' | 'transcribe', Patience> = {
  convert: { whole: 60 * minute, silent: 10 * minute },
  transcribe: { whole: 12 * 60 * minute, silent: 60 * minute },
};
/** More would be a fault of the program's. */
const mostText = 16 * 1024 ** 2;

export interface Words {
  text: string;
  /** Empty when only plain text could be read. */
  segments: Segment[];
}
export interface Progress {
  phase: TranscriptJob['phase'];
  pct?: number;
}

/** Runs a program, without a shell, and hears every piece of its output as it comes. Fails with a sentence. */
export function _run(
  program: string,
  args: readonly string[],
  onLine: (piece: string) => void = () => {},
  { whole, silent }: Patience = limits.convert,
): Promise<{ stdout: string; stderr: string }> {
  return new Promise((done, fail) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'] });
    const said = { stdout: '', stderr: '' };
    const end = (): unknown => child.kill('SIGKILL');
    let ranOut = false;
    const stop = (): void => {
      ranOut = true;
      end();
    };
    const inAll = setTimeout(stop, whole);
    const sinceWord = setTimeout(stop, silent);
    // No program outlives the server that waits for it.
    process.once('exit', end);
    const settle = (): void => {
      clearTimeout(inAll);
      clearTimeout(sinceWord);
      process.off('exit', end);
    };
    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream].setEncoding('utf8').on('data', (piece: string) => {
        sinceWord.refresh();
        said[stream] = (said[stream] + piece).slice(-mostText);
        onLine(piece);
      });
    }
    child.once('error', (error) => {
      settle();
      fail(new Error(`${program} failed to start: ${reasonOf(error)}`));
    });
    child.once('close', (code) => {
      settle();
      if (ranOut) return fail(new Error(`${program} did not end in time.`));
      if (code === 0) return done(said);
      const last = said.stderr.trim().slice(-400);
      fail(new Error(`${program} exited ${code}${last && `: ${last}`}`));
    });
  });
}

/** The recording as whisper.cpp reads it: 16 kHz, one channel, 16 bits. */
export async function toWav(ffmpeg: string, input: string, outDir: string): Promise<string> {
  if (!ffmpeg) {
    // It says itself when the rate is wrong.
    if (/\.wav$/i.test(input)) return input;
    throw new Error('This recording needs converting to 16 kHz WAV and ffmpeg is not installed. Run:  brew install ffmpeg');
  }
  const converted = join(outDir, `audio-${Date.now()}.wav`);
  const args = ['-v', 'error', '-y', '-i', input, '-ar', '16000', '-ac', '1', '-c:a', 'pcm_s16le', converted];
  await _run(ffmpeg, args).catch((error: unknown) => {
    throw new Error(`No sound could be read from this recording. ${reasonOf(error)}`);
  });
  return converted;
}

/** When a recording ended, as it says itself: the date of a file that was downloaded is the day of the download. */
export async function endWithin(ffmpeg: string, audioPath: string): Promise<number> {
  let said = '';
  // Given nothing to write it only tells what it was given, and calls that an error.
  if (ffmpeg) await _run(ffmpeg, ['-hide_banner', '-i', audioPath], (piece) => void (said += piece)).catch(() => {});
  const [, began = ''] = /creation_time\s*:\s*(\S+)/.exec(said) ?? [];
  const [, hours, minutes, seconds] = /Duration: (\d+):(\d+):(\d+)/.exec(said) ?? [];
  return Date.parse(began) + ((Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds)) * 1000;
}

const single = (text: string): string => text.replace(/\s+/g, ' ').trim();
/** What it writes for a stretch in which nobody speaks. */
const blank = /\[\s*(?:BLANK_AUDIO|SILENCE)\s*\]/gi;
const spoken = (text: string): string => text.replace(blank, '').trim();

interface WhisperLine {
  offsets?: { from?: number; to?: number };
  timestamps?: { from?: string };
  text?: string;
}

/** What whisper.cpp wrote, or else what it printed: a recording is not lost for want of its times. */
export async function _parseWhisper(jsonPath: string, stdout: string): Promise<Words> {
  const lines = await readFile(jsonPath, 'utf8')
    .then((json) => (JSON.parse(json) as { transcription?: WhisperLine[] }).transcription ?? [])
    .catch(() => []);
  const segments = lines.flatMap(({ offsets, timestamps, text: said = '' }) => {
    const text = spoken(said);
    return text ? [{ from: offsets?.from ?? 0, to: offsets?.to ?? 0, at: timestamps?.from ?? '', text }] : [];
  });
  if (segments.length) return { text: single(segments.map(({ text }) => text).join(' ')), segments };
  const printed = stdout
    .split('\n')
    .map((line) => spoken(line.replace(/^\s*\[[\d:.\s>-]+\]/, '')))
    .filter((line) => !/^(whisper_|main:|system_info)/.test(line));
  return { text: single(printed.join(' ')), segments: [] };
}

/** Turns a recording into words on this computer. Fails with a sentence for the user. */
export async function transcribe(
  { whisper, model, ffmpeg }: Pick<SpeechTools, 'whisper' | 'model' | 'ffmpeg'>,
  audioPath: string,
  { onProgress = () => {}, threads }: { onProgress?(progress: Progress): void; threads?: number } = {},
): Promise<Words> {
  if (!whisper) throw new Error('whisper.cpp is not installed. Run:  brew install whisper-cpp');
  if (!model) throw new Error('No whisper model found. Download one (base.en is ~148 MB).');
  const folder = await mkdtemp(join(tmpdir(), 'zv-tx-'));
  try {
    onProgress({ phase: 'converting' });
    const audio = await toWav(ffmpeg, audioPath, folder);
    onProgress({ phase: 'transcribing', pct: 0 });
    const out = join(folder, 'out');
    // It would write down every other language as if that were English.
    const language = ['-l', 'auto'];
    const args = ['-m', model, '-f', audio, ...language, '-oj', '-of', out, '-pp', '-nt', ...(threads ? ['-t', String(threads)] : [])];
    const hear = (piece: string): void => {
      const pct = [...piece.matchAll(/progress\s*=\s*(\d+)%/g)].at(-1)?.[1];
      if (pct) onProgress({ phase: 'transcribing', pct: Number(pct) });
    };
    const { stdout } = await _run(whisper, args, hear, limits.transcribe);
    const words = await _parseWhisper(`${out}.json`, stdout);
    if (!words.text) throw new Error('whisper produced no text. Is the audio silent, or not speech?');
    onProgress({ phase: 'done', pct: 100 });
    return words;
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

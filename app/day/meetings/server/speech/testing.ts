import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** What the program does with a recording, in place of listening to it. */
type Ways = 'hears' | 'prints' | 'hears nothing' | 'fails' | 'never ends';

/**
 * Writes a small program that takes whisper.cpp's arguments and answers in its form, and a model for it. It reads only
 * what the real one reads: 16 kHz, one channel, 16 bits.
 */
export function standInWhisper(folder: string, way: Ways = 'hears'): { whisperBin: string; whisperModel: string } {
  mkdirSync(folder, { recursive: true });
  const whisperBin = join(folder, `whisper-${way.replace(' ', '-')}`);
  const whisperModel = join(folder, 'ggml-base.en.bin');
  writeFileSync(whisperModel, 'model');
  writeFileSync(whisperBin, `#!${process.execPath}\n(${program})(${JSON.stringify(way)});\n`, { mode: 0o755 });
  return { whisperBin, whisperModel };
}

function program(way: Ways): void {
  const { readFileSync, writeFileSync: write } = process.getBuiltinModule('node:fs');
  const given = (name: string): string => process.argv[process.argv.indexOf(name) + 1] ?? '';
  if (way === 'never ends') return void setInterval(() => {}, 1000);
  const wav = readFileSync(given('-f'));
  const isReadable = wav.readUInt16LE(22) === 1 && wav.readUInt32LE(24) === 16_000 && wav.readUInt16LE(34) === 16;
  // Told no language, the real one takes every call for an English one.
  if (way === 'fails' || !isReadable || !readFileSync(given('-m'), 'utf8') || given('-l') !== 'auto') {
    console.error('error: failed to read the audio');
    process.exit(3);
  }
  console.error('whisper_print_progress_callback: progress =  42%');
  const said = way === 'hears nothing' ? [' [BLANK_AUDIO]'] : ['Good morning, Dana.', ' We can deliver in May. '];
  if (way !== 'hears') console.log(said.map((text, at) => `[00:00:0${at}.000 --> 00:00:0${at + 1}.000]  ${text}`).join('\n'));
  const transcription = said.map((text, at) => ({
    timestamps: { from: `00:00:0${at},000`, to: `00:00:0${at + 1},000` },
    offsets: { from: at * 1000, to: (at + 1) * 1000 },
    text,
  }));
  if (way !== 'prints' && process.argv.includes('-oj')) write(`${given('-of')}.json`, JSON.stringify({ transcription }));
}

import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { homeFolder } from '#core/server/home-folder.ts';
import { findOnPath } from '#core/server/platform/programs.ts';
import type { Config } from '#core/shared/config.ts';
import type { SpeechTools } from '../../shared/calls.ts';

// An app that is opened from the desktop has a short PATH.
const folders = ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin'];
const places = (...names: string[]): string[] => [...names, ...folders.flatMap((folder) => names.map((name) => join(folder, name)))];
const model = { file: 'ggml-base.en.bin', folder: '~/.cache/whisper' };
const install = {
  whisper: 'brew install whisper-cpp',
  ffmpeg: 'brew install ffmpeg',
  model: `mkdir -p ${model.folder} && curl -L -o ${model.folder}/${model.file} https://huggingface.co/ggerganov/whisper.cpp/resolve/main/${model.file}`,
};

function modelsIn(folder: string): string[] {
  try {
    return readdirSync(folder).flatMap((name) => (/^ggml-.*\.bin$/.test(name) ? [join(folder, name)] : []));
  } catch {
    return [];
  }
}

/** What this computer has to turn speech into text. A configured program or model that is gone is looked for as if none were named. */
export function detectTools({ whisperBin, ffmpegBin, whisperModel }: Config, home: string = homedir()): SpeechTools {
  const given = (path: string | undefined): string => (path && existsSync(path) ? path : '');
  const whisper = given(whisperBin) || findOnPath(...places('whisper-cli', 'whisper-cpp')) || '';
  const ffmpeg = given(ffmpegBin) || findOnPath(...places('ffmpeg')) || '';
  const searched = [join(home, '.cache', 'whisper'), join(home, 'whisper.cpp', 'models')].concat(
    ['/opt/homebrew', '/usr/local', '/usr'].map((root) => join(root, 'share', 'whisper-cpp')),
  );
  const models = given(whisperModel) ? [given(whisperModel)] : searched.flatMap(modelsIn);
  const found = models[0] ?? '';
  return { whisper, ffmpeg, model: found, models, ready: Boolean(whisper && found), needsFfmpeg: !ffmpeg, install };
}

export function toolsOf(app: App): SpeechTools {
  return detectTools(app.loadConfig(), homeFolder(app));
}

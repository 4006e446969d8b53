/** The local models that the app sets up, with the size of their download in gigabytes. */
export const MODELS = { 'qwen2.5:3b': { gb: 1.9 }, 'qwen2.5:7b': { gb: 4.7 }, 'qwen2.5:14b': { gb: 9 } };
export const smallModel = 'qwen2.5:3b';

export interface Computer {
  platform: string;
  arch: string;
  cpuModel: string;
  cores: number;
  ramGB: number;
  /** Null where the disk can't be asked. */
  freeDiskGB: number | null;
  appleSilicon: boolean;
}

/** Which local model a computer can carry. */
export interface Verdict {
  verdict: 'none' | 'light' | 'standard' | 'strong';
  recommend: 'cloud' | 'hybrid';
  model: string;
  lightModel: string;
  allLocalOk: boolean;
  say: string;
  notes: string[];
}
export type Machine = Computer & Verdict;

/** From the weakest up. */
const levels = [
  {
    verdict: 'none',
    ramGB: 0,
    model: '',
    say: 'A local model would slow this computer down. Stay on the cloud AI, which needs nothing from this machine.',
  },
  {
    verdict: 'light',
    ramGB: 8,
    model: smallModel,
    say: 'This computer can run a small model for background work (sorting, summaries, reading notes). Keep drafts, briefs and chat in the cloud.',
  },
  {
    verdict: 'standard',
    ramGB: 16,
    model: 'qwen2.5:7b',
    say: 'This computer runs a medium model comfortably for background work and summaries. Drafts, briefs and chat are still better in the cloud.',
  },
  {
    verdict: 'strong',
    ramGB: 32,
    model: 'qwen2.5:14b',
    say: 'This computer can run a large model. Hybrid gives the best results; All local keeps everything on this machine at some cost in quality.',
  },
] as const;

/** `held` are the models that Ollama has already: those need no more room on the disk. */
export function verdictFor({ platform, appleSilicon, ramGB, freeDiskGB }: Computer, held: readonly string[] = []): Verdict {
  const notes: string[] = [];
  const isIntelMac = platform === 'darwin' && !appleSilicon;
  let level = isIntelMac ? Number(ramGB >= 16) : levels.findLastIndex((one) => ramGB >= one.ramGB);
  if (isIntelMac) notes.push('This Mac has an Intel chip, so a model runs on the processor alone and answers slowly.');
  if (platform !== 'darwin' && level)
    notes.push('On Windows and Linux the speed depends on the graphics card; the speed test below tells you for sure.');

  const wanted = levels[level]!.model;
  const neededGB = wanted && !held.includes(wanted) ? MODELS[wanted].gb + 2 : 0;
  if (freeDiskGB !== null && freeDiskGB < neededGB) {
    notes.push(`Only ${Math.round(freeDiskGB)} GB free on the disk; the model needs about ${Math.ceil(neededGB)} GB.`);
    level -= 1;
  }
  const { verdict, model, say } = levels[level]!;
  return { verdict, model, say, notes, recommend: level ? 'hybrid' : 'cloud', lightModel: level ? smallModel : '', allLocalOk: level >= 2 };
}

/** What a local choice runs on: the first writes and judges, a smaller one sorts and reads. */
export function modelsFor({ model, lightModel }: Pick<Verdict, 'model' | 'lightModel'>): (keyof typeof MODELS)[] {
  return [...new Set([model || smallModel, lightModel || smallModel])] as (keyof typeof MODELS)[];
}

export type Choice = 'cloud' | 'hybrid' | 'local';

/** Why a choice does not suit this computer; empty when it does. */
export function misfit({ verdict, allLocalOk, say }: Verdict, choice: Choice): string {
  if (choice !== 'cloud' && verdict === 'none') return say;
  return choice === 'local' && !allLocalOk ? `All local needs 16 GB of memory on Apple silicon or a strong graphics card. ${say}` : '';
}

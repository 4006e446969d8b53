import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import { AI_TASKS, taskClass, taskClasses, type TaskClass } from './call.ts';
import {
  chosenProvider,
  defaultModel,
  heavyBudget,
  isManaged,
  isOllama,
  isVendor,
  keyOf,
  lacksAi,
  vendors,
  type Vendor,
} from './vendors.ts';

export type AiMode = 'cloud' | 'local' | 'auto';
export const defaultLocalTasks: readonly TaskClass[] = ['extract', 'classify', 'summarize'];

/** Whether a provider's calls stay on this computer. The user's own server elsewhere is not this computer. */
export function runsHere({ aiCustomUrl = '' }: Config, provider: string): boolean {
  if (provider !== 'custom') return isOllama(provider);
  return ['127.0.0.1', 'localhost', '[::1]'].includes(URL.parse(aiCustomUrl.trim())?.hostname ?? '');
}

export function _aiMode(config: Config): AiMode {
  const mode = config.aiMode?.toLowerCase();
  if (mode === 'local' || mode === 'cloud' || mode === 'auto') return mode;
  return config.aiLocalOnly || runsHere(config, chosenProvider(config)) ? 'local' : 'cloud';
}

/** The sentence that refuses a call while AI is kept local; nothing when it may go ahead. */
export function _aiEgressBlocked(config: Config, provider: string): string | undefined {
  if (_aiMode(config) !== 'local' || runsHere(config, provider)) return undefined;
  const where = isVendor(provider) ? vendors[provider].name : 'a remote model';
  return `Blocked by AI mode = LOCAL. This call would have sent your data to ${where}. Switch the AI provider to Ollama (local), or turn the setting off in Settings → AI.`;
}

/** The vendors to try after `primary` failed. */
export function _aiFallbackChain(config: Config, primary: string): Vendor[] {
  if (config.aiFallbackOn === false || _aiMode(config) === 'local') return [];
  const order = Array.isArray(config.aiFallback) && config.aiFallback.length ? config.aiFallback : Object.keys(vendors);
  const names = new Set(order.map((name) => String(name).toLowerCase()));
  return [...names].filter(isVendor).filter((name) => name !== primary.toLowerCase() && keyOf(config, name));
}

/** The Ollama model that the user set up; empty when there is none. */
export function localModel(config: Config, light: boolean = false): string {
  const chosen = isOllama(chosenProvider(config)) ? config.aiModel || defaultModel('ollama') : '';
  return (light && config.aiModelLightLocal) || config.aiModelLocal || config.ollamaModel || chosen;
}

export function localWindow({ ollamaNumCtx }: Config): number {
  return Number(ollamaNumCtx) >= 1024 ? Math.floor(Number(ollamaNumCtx)) : 16_384;
}

/** The characters that fit into the local model's window, at three a token and beside room for the answer. */
export function localBudget(config: Config): number {
  const window = localWindow(config);
  return Math.floor(window - Math.min(2048, window / 4)) * 3;
}

export interface AiRoute {
  local: boolean;
  provider: string;
  /** Empty for the provider's default. */
  model: string;
  /** Why the call goes there, for the audit log. */
  why: string;
  /** The most characters of input. */
  budget: number;
  /** Too large for the local model, and cut because it may not leave. */
  overflow: boolean;
  /** Meant to run here, but too large, and so sent to the cloud. */
  spilled: boolean;
}

function hasCloud(config: Config, provider: string): boolean {
  return provider === 'custom' || Boolean(keyOf(config, provider)) || (isManaged(config) && !lacksAi(config));
}

/** Where a task with an input of `chars` characters runs. In the mode `local`, a route that is not local is refused. */
export function _aiRoute(config: Config, task: string | undefined, chars: number): AiRoute {
  const [mode, provider, kind, budget] = [_aiMode(config), chosenProvider(config), taskClass(task), localBudget(config)];
  const model = (provider === 'custom' ? config.aiCustomModel : config.aiModel) ?? '';
  const onOllama = localModel(config, kind === 'extract' || kind === 'classify');
  const here = (why: string, to = 'ollama'): AiRoute => {
    return { local: true, provider: to, model: to === 'custom' ? model : onOllama, why, budget, overflow: chars > budget, spilled: false };
  };
  const away = (why: string, spilled = false): AiRoute => {
    return { local: false, provider, model, why, budget: heavyBudget(config), overflow: false, spilled };
  };

  if (runsHere(config, provider)) return here('The chosen provider runs on this computer.', provider === 'custom' ? provider : 'ollama');
  if (mode === 'cloud') return away('Everything runs in the cloud.');
  if (mode === 'local')
    return onOllama
      ? here('Everything is kept on this computer.')
      : away('Everything is kept on this computer, and no local model is set up.');
  if (onOllama && !hasCloud(config, provider)) return here('No cloud AI is set up, so all runs on this computer.');
  if (!localTasks(config).includes(kind)) return away('This task is set to run in the cloud.');
  if (!onOllama) return away('This task is set to run on this computer, but no local model is set up.');
  if (chars > budget) return away('This task is set to run on this computer, but this input is too large for the local model.', true);
  return here('This task is set to run on this computer.');
}

function localTasks({ aiLocalTasks }: Config): readonly string[] {
  return Array.isArray(aiLocalTasks) ? aiLocalTasks : defaultLocalTasks;
}

/** Stands before the answer of a local model that saw only a part of its input. */
export function _aiTruncWarning(chars: number, budget: number): string {
  const seen = `${budget.toLocaleString()} of ${chars.toLocaleString()} characters (${Math.round((budget / chars) * 100)}%)`;
  return `⚠ TRUNCATED — the local model saw the first ${seen}. What follows is based on that fraction ONLY. Raise the context window in Settings → AI, or switch to Auto so oversized inputs go to the cloud model.\n\n`;
}

/** What the model itself wrote, for a kept answer that goes on to others. */
export const withoutTruncWarning = (text: string): string => text.replace(/^⚠ TRUNCATED — .*\n+/, '');

export interface PreviewRow {
  id: TaskClass;
  label: TaskClass;
  desc: string;
  ticked: boolean;
  dest: 'local' | 'cloud';
  provider: string;
  model: string;
  why: string;
  overflow: boolean;
  /** The class does not go where its tick says. */
  overridden: boolean;
  /** What becomes of an input that is too large for the local model. */
  bigDest: 'local' | 'cloud';
  bigTruncates: boolean;
}

/** Where each class of task would run. */
export function previewRows(config: Config, chars: number): PreviewRow[] {
  return taskClasses.map((id) => {
    const { local, provider, model, why, overflow } = _aiRoute(config, id, chars);
    const big = _aiRoute(config, id, Math.max(chars, localBudget(config) + 1));
    const ticked = localTasks(config).includes(id);
    return {
      id,
      label: id,
      desc: AI_TASKS[id],
      ticked,
      dest: local ? 'local' : 'cloud',
      provider,
      model: model || '(provider default)',
      why,
      overflow,
      overridden: _aiMode(config) === 'auto' && ticked !== local,
      bigDest: big.local ? 'local' : 'cloud',
      bigTruncates: big.overflow,
    };
  });
}

/** What the settings form holds but has not saved yet; the rest is taken from the configuration. */
export type PreviewAsked = Pick<Config, 'aiMode' | 'aiProvider' | 'aiLocalTasks' | 'aiModelLocal' | 'ollamaNumCtx'> & { chars?: number };
export const routePreview: Route<PreviewAsked, { ok: true; mode: AiMode; localBudget: number; rows: PreviewRow[] }> = route(
  'POST',
  '/api/ai/route-preview',
);

import { route, type Route } from '#core/shared/route.ts';
import type { TaskClass } from './call.ts';
import type { Choice, Machine, MODELS } from './machine.ts';
import type { AiMode } from './routing.ts';

export interface OllamaState {
  installed: boolean;
  running: boolean;
  version: string;
  models: { name: string; gb: number }[];
  url: string;
}

/** This month's answered requests of one class of task. */
export interface TaskUse {
  task: TaskClass;
  requests: number;
  /** Of those, the ones that ran on this computer. */
  local: number;
  /** What one of them sent, on average. */
  typicalTokens: number;
}

export interface MixState {
  ok: true;
  machine: Machine;
  ollama: OllamaState;
  usage: TaskUse[];
  mode: AiMode;
  models: typeof MODELS;
}
/** What this computer can carry, and where AI runs now. */
export const mixState: Route<object, MixState> = route('GET', '/api/ai/mix');

export interface Pull {
  model: string;
  state: 'pulling' | 'done' | 'error';
  pct: number;
  /** Ollama's latest word. */
  status: string;
  error: string;
}
/** Starts a download, which goes on after the answer. */
export const startPull: Route<{ model: string }, { ok: true; pull: Pull }> = route('POST', '/api/ai/mix/pull');
export const pullState: Route<{ model: string }, { ok: true; pull: Pull | null }> = route('GET', '/api/ai/mix/pull');

export interface Speed {
  ok: true;
  model: string;
  wordsPerSecond: number;
  loadSeconds: number;
  totalSeconds: number;
  feel: 'good' | 'ok' | 'slow';
  say: string;
  sample: string;
}
export const testSpeed: Route<{ model: string }, Speed> = route('POST', '/api/ai/mix/test');

export interface Applied {
  ok: true;
  mode: Choice;
  /** The mode as it is stored. */
  aiMode: AiMode;
  model: string;
  lightModel: string;
  localTasks: string[];
}
/** `force` takes a choice that does not suit this computer. */
export const applyMix: Route<{ mode: Choice; force?: boolean }, Applied> = route('POST', '/api/ai/mix/apply');

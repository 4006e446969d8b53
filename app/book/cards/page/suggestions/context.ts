import type { SavedPrompt } from '#ai/models/shared/prompt-library.ts';
import { aiReady } from '#ai/models/shared/ready.ts';
import { ask } from '#core/page/ask.ts';
import { typeList, type Types } from '#book/records/shared/type-routes.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';

/** What every place that suggests something draws on, so that all suggest the same. */
export interface SuggestionContext {
  types?: Types;
  prompts: SavedPrompt[];
  /** There is an AI to run them with. */
  ready?: boolean;
  /** When `types` was read, in milliseconds. */
  at: number;
}
export let _zvNaCache: SuggestionContext | undefined;

const freshFor = 300_000;

async function readPrompts(context: SuggestionContext): Promise<void> {
  const config = await ask(readConfig, {});
  if ('error' in config) return;
  const library = config.aiPersona?.promptLibrary;
  context.prompts = Array.isArray(library) ? library : [];
  context.ready = aiReady(config);
}

/** The record types and the saved prompts, read again after five minutes, or at once when the last read failed. */
export async function _zvNaSharedCtx(): Promise<SuggestionContext> {
  const context = (_zvNaCache ??= { prompts: [], at: 0 });
  const now = Date.now();
  if (context.types && now - context.at <= freshFor) return context;
  const registry = await ask(typeList, {});
  if (!registry.ok) return context;
  context.types = registry.types ?? {};
  await readPrompts(context);
  context.at = now;
  return context;
}

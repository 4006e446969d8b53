import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { credentialMask, type Config, type ConfigChange } from '#core/shared/config.ts';
import { aiTest, personaPreview, personaPreviewOf } from '../shared/persona.ts';
import { chosenProvider, defaultModel, isVendor, keyOf, vendors } from '../shared/vendors.ts';
import { localModel } from '../shared/routing.ts';
import { aiAudit, providers } from './door.ts';
import { generateText, unlessEmpty } from './generate-text.ts';

/**
 * Keeps each key with whom it belongs to. `aiApiKey` is always the chosen vendor's own, and the key of the user's own
 * server does not follow a changed address.
 */
export function keysFollowProvider(sent: ConfigChange, now: Config): ConfigChange {
  const kept = { ...sent };
  const isRetyped = (key: string | null | undefined): boolean => key === null || Boolean(key && key !== credentialMask);
  const origin = (url: string | null | undefined): string | undefined => URL.parse(url?.trim() ?? '')?.origin;
  if (
    typeof sent.aiCustomUrl === 'string' &&
    now.aiCustomUrl &&
    origin(sent.aiCustomUrl) !== origin(now.aiCustomUrl) &&
    !isRetyped(sent.aiCustomKey)
  )
    kept.aiCustomKey = null;
  const bringsKey = Object.values(vendors).some(({ key }) => isRetyped(sent[key]));
  if (typeof sent.aiProvider !== 'string' && !bringsKey) return kept;
  const [before, chosen] = [chosenProvider(now), chosenProvider({ aiProvider: sent.aiProvider ?? now.aiProvider })];
  // An older install holds its one key in `aiApiKey` alone.
  if (isVendor(before) && now.aiApiKey && !isRetyped(sent[vendors[before].key])) kept[vendors[before].key] = now.aiApiKey;
  if (!isVendor(chosen)) return chosen ? { ...kept, aiApiKey: null } : kept;
  const own = sent[vendors[chosen].key];
  if (isRetyped(own)) return { ...kept, aiApiKey: own };
  return isRetyped(sent.aiApiKey) ? { ...kept, [vendors[chosen].key]: sent.aiApiKey } : { ...kept, aiApiKey: keyOf(now, chosen) || null };
}

const text = z.string().trim().optional();

export const settingsRoutes: Answered[] = [
  answer(personaPreview, {}, (_, app) => ({ ok: true, context: personaPreviewOf(app.loadConfig()) })),
  answer(aiTest, { provider: text, apiKey: text, model: text }, async ({ provider = '', apiKey = '', model: named = '' }, app) => {
    const config = app.loadConfig();
    if (!provider) return { ok: false, error: 'Select a provider' };
    const key = apiKey && apiKey !== credentialMask ? apiKey : apiKey || provider === 'custom' ? keyOf(config, provider) : '';
    if (isVendor(provider) && !key) return { ok: false, error: `${vendors[provider].name} needs an API key.` };
    const own = provider === 'custom' ? config.aiCustomModel : provider === 'ollama' ? localModel(config) : named;
    const to = {
      ...app.use(providers).destination({ provider }),
      provider,
      model: own || defaultModel(provider),
      apiKey: key,
      managed: false,
    };
    const prompt = 'Answer with the one word: ready';
    // Some models think before they say even one word.
    const request = { system: '', messages: [{ role: 'user' as const, content: prompt }], maxTokens: 1500 };
    const result = unlessEmpty(await generateText(app.use(providers), to, request));
    const failure = !result.ok && { ok: false, error: result.error, refused: result.refused };
    app
      .use(aiAudit)
      ._aiEgressLog(config, { ...to, task: 'test', why: 'A test from the settings.', promptChars: prompt.length, ...failure });
    return result.ok
      ? { ok: true, preview: `${provider} · ${to.model} answered “${result.text.trim().slice(0, 60)}”` }
      : { ok: false, error: result.error };
  }),
];

import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName } from '#core/shared/records.ts';
import { connectedTools } from '#ai/mcp/server/door.ts';
import { ai, providers, type Destination } from '#ai/models/server/door.ts';
import { inputChars } from '#ai/models/shared/clamp.ts';
import { withPersona } from '#ai/models/shared/persona.ts';
import { aiReady, noAiYet } from '#ai/models/shared/ready.ts';
import { noResponse, type LoopAnswer } from '../../shared/tool.ts';
import { aiTools, type Searched, type ToolLoops, type ToolTurn } from '../door.ts';
import { scrubDenormalisedKeys } from '../tools/field-rules.ts';
import { dialectOf } from './dialects.ts';
import { runLoop, unlessStopped } from './loop.ts';
import { callOpenAIWithWebSearch } from './web-search.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Each is on unless it is false. */
    features: { webSearch?: boolean };
  }
}

const baseTokens = 1600;

/**
 * The output budget of each request of a turn: some 110 tokens for every record that the question asks to be found or added.
 * It has a ceiling because providers count the budget of each of up to eight requests against the limit of a minute.
 */
export function _dashBulkBudget(message: string): number {
  const asksForMany = /\b(add|create|import|bring in|pull in|find|search|list|get me|give me|top)\b/i.test(message);
  const count = Number(/\b\d{1,4}\b/.exec(message)?.[0] ?? 0);
  return asksForMany && count >= 8 ? Math.min(4000, Math.max(baseTokens, 900 + count * 110)) : baseTokens;
}

function canSearch(app: App, { provider }: Destination): boolean {
  return app.loadConfig().features?.webSearch !== false && (provider === 'anthropic' || provider === 'openai');
}

/** Asks the chosen provider. Where not even the first request is answered, those that stand in for it are asked in turn. */
async function askInTurn<Answer extends { ok: boolean; unanswered?: true }>(
  app: App,
  chosen: Destination,
  ask: (to: Destination) => Promise<Answer>,
): Promise<Answer> {
  const first = await ask(chosen);
  for (const next of first.unanswered ? app.use(providers).fallbacks(chosen) : []) {
    const answer = await ask(next);
    if (!answer.unanswered) return answer;
  }
  // What is wrong with the provider that the user chose is what they can mend.
  return first;
}

const bookIsShut = 'you can neither look into the book nor change it. Say so where that is asked.';
const onlyWeb = `While the web search is on you can search the web and have no other tools: ${bookIsShut} For that the user switches the web search off.`;

async function turnWith(app: App, to: Destination, asked: ToolTurn, maxTokens: number): Promise<LoopAnswer> {
  const { messages, entityType = '', entityId = '', signal } = asked;
  const [dialect, webSearch] = [dialectOf(to), asked.webSearch === true && canSearch(app, to)];
  if (webSearch && to.provider === 'openai')
    return unlessStopped(signal, () => callOpenAIWithWebSearch(app, to, { ...asked, system: `${asked.system}\n\n${onlyWeb}` }));
  if (!dialect) {
    const system = `${asked.system}\n\nYou have no tools in this conversation: ${bookIsShut}`;
    const { provider, apiKey } = to;
    const given = { task: 'agent', provider, apiKey, system, messages: [...messages], maxTokens, entityType, entityId };
    const said = await unlessStopped(signal, () => app.use(ai)._aiGen(given));
    return said.ok
      ? { ok: true, text: said.text, actions: [], webSearchUsed: false, ...(said.cut && { cut: true }) }
      : { ...said, actions: [] };
  }
  if (asked.toolsOverride) return runLoop(app, to, dialect, { ...asked, tools: asked.toolsOverride, webSearch, maxTokens });
  const { list, hints } = app.use(aiTools);
  const connected = app.use(connectedTools);
  const system = withPersona(app.loadConfig(), [asked.system, ...hints(), connected.hint()].filter(Boolean).join('\n\n'));
  return runLoop(app, to, dialect, { ...asked, system, tools: list(), extraTools: await connected.tools(), webSearch, maxTokens });
}

async function turn(app: App, asked: ToolTurn): Promise<LoopAnswer> {
  if (!aiReady(app.loadConfig())) return { ...noAiYet, actions: [] };
  const { messages, entityType = '', entityId = '', maxTokens = _dashBulkBudget(messages.at(-1)?.content ?? '') } = asked;
  const record = isTableName(entityType) ? app.store.get(entityType, entityId) : null;
  if (record && isTableName(entityType)) await scrubDenormalisedKeys(app, entityType, record);
  const chosen = app.use(providers).destination({ task: 'agent', chars: inputChars(asked.system, messages) });
  return askInTurn(app, chosen, async (to) => {
    const answer = await turnWith(app, to, asked, maxTokens);
    return answer.ok && asked.webSearch && !canSearch(app, to) ? { ...answer, searchUnavailable: true } : answer;
  });
}

async function aiSearch(app: App, system: string, prompt: string, maxTokens = 900, task = 'draft'): Promise<Searched> {
  if (!aiReady(app.loadConfig()))
    return { ok: false, error: 'No AI provider is set up yet. Settings → AI.', searched: false, needsSetup: true };
  const messages = [{ role: 'user', content: prompt }] as const;
  const verified = withPersona(
    app.loadConfig(),
    `${system}\n\nOnline search is enabled: verify that each company is real before you include it.`.trim(),
  );
  const chosen = app.use(providers).destination({ task, chars: system.length + prompt.length });
  return askInTurn<Searched & { unanswered?: true }>(app, chosen, async (to) => {
    const dialect = dialectOf(to);
    if (!dialect || !canSearch(app, to)) {
      const elsewhere = to === chosen ? {} : { provider: to.provider, apiKey: to.apiKey };
      const said = await app.use(ai)._aiGen({ task, ...elsewhere, system, prompt, maxTokens });
      return said.ok ? { ok: true, text: said.text, searched: false, canSearch: false, cut: said.cut } : { ...said, searched: false };
    }
    const isAnthropic = to.provider === 'anthropic';
    const answer = isAnthropic
      ? await runLoop(app, to, dialect, { system: verified, messages, webSearch: true, maxTokens, tools: [] })
      : await callOpenAIWithWebSearch(app, to, { system, messages });
    if (!answer.ok) return { ...answer, error: answer.error || 'AI call failed', searched: false };
    if (answer.text === noResponse) return { ok: false, error: 'The AI found no answer. Try again.', searched: false };
    return { ok: true, text: answer.text, searched: isAnthropic || answer.webSearchUsed, canSearch: true, cut: answer.cut };
  });
}

export function makeToolLoops(app: App): ToolLoops {
  return {
    turn: (asked) => turn(app, asked).catch((error) => ({ ok: false, error: reasonOf(error), actions: [] })),
    aiSearch: (...given) => aiSearch(app, ...given).catch((error) => ({ ok: false, error: reasonOf(error), searched: false })),
  };
}

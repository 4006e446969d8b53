import type { App } from '#core/server/app.ts';
import { providers, type Destination } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { _clampAiRequest, inputChars } from '#ai/models/shared/clamp.ts';
import { withPersona } from '#ai/models/shared/persona.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { LoopAnswer } from '../../shared/tool.ts';
import type { ToolTurn } from '../door.ts';
import { _agentLog } from './loop.ts';

/** The search tool needs this family, whatever model the user chose. */
const model = 'gpt-4o';

interface Item {
  type?: string;
  role?: string;
  content?: { text?: string; output_text?: string }[];
}

function answerIn(output: readonly Item[]): LoopAnswer {
  const { content = [] } = output.find(({ type, role }) => type === 'message' && role === 'assistant') ?? {};
  const text = content
    .map((part) => part.text ?? part.output_text ?? '')
    .join('')
    .trim();
  if (!text) return { ok: false, error: 'OpenAI web search: empty response', actions: [] };
  return { ok: true, text, actions: [], webSearchUsed: output.some(({ type }) => type === 'web_search_call') };
}

/** One request with OpenAI's web search and no other tool. */
export async function callOpenAIWithWebSearch(app: App, chosen: Destination, turn: ToolTurn): Promise<LoopAnswer> {
  const [to, since] = [{ ...chosen, model }, performance.now()];
  const whole = withPersona(app.loadConfig(), turn.system ?? '');
  const { system, messages, trimmed } = _clampAiRequest(whole, turn.messages, app.use(providers)._aiBudgetForModel('openai', model));
  const input = messages.map(({ role, content }) => ({ role, content }));
  const body = { model, tools: [{ type: 'web_search_preview' }], ...(system && { instructions: system }), input };
  const outcome = await app.use(providers).send<{ output?: Item[] }>(to, body, 'responses');

  const answer: LoopAnswer = outcome.ok
    ? answerIn(outcome.data.output ?? [])
    : { ok: false, error: inWords(to, outcome), actions: [], ...(!outcome.tooLarge && { unanswered: true }) };
  const ending = answer.ok ? {} : { ok: false, error: answer.error, refused: !outcome.ok && outcome.refused };
  const { entityType, entityId } = turn;
  _agentLog(app, to, {
    feature: 'web search',
    entityType,
    entityId,
    turns: 1,
    promptChars: inputChars(system, messages),
    truncated: trimmed,
    ...ending,
    since,
  });
  return answer;
}

function inWords({ managed }: Destination, { status, error, refused }: { status: number; error: string; refused?: boolean }): string {
  if (refused || managed) return error;
  const cause = firstText(Object(answerObject(error)?.['error']), 'message') || error.replace(/^OpenAI( API \d{3})?: /, '');
  return status === 0
    ? `OpenAI network: ${cause}`
    : status === 200
      ? `OpenAI parse error: ${cause}`
      : `OpenAI web search ${status}: ${cause}`;
}

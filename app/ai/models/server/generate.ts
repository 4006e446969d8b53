import type { App } from '#core/server/app.ts';
import { callerMark } from '#core/server/caller-mark.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { isTableName } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _deriveOrg } from '#mail/mailbox/shared/own-mail.ts';
import { teamOf } from '#team/organization/shared/account-team.ts';
import type { Turn } from '../shared/assistant.ts';
import { agentMark } from '../shared/audit-log.ts';
import { roomFor, type AiCall, type Generated, type Generation } from '../shared/call.ts';
import { _clampAiRequest, inputChars } from '../shared/clamp.ts';
import { taskClass } from '../shared/call.ts';
import { declined, mailIn, ownWords, signed } from '../shared/own-words.ts';
import { withPersona } from '../shared/persona.ts';
import { aiReady, noAiYet } from '../shared/ready.ts';
import { _aiTruncWarning } from '../shared/routing.ts';
import { isOwnServer } from '../shared/vendors.ts';
import { callerOf, type Caller } from './audit-log.ts';
import { aiAudit, providers, type Ai, type Destination, type Failed } from './door.ts';
import { generateText, unlessEmpty } from './generate-text.ts';
import { makeMask, peopleIn, type Mask } from './mask.ts';

type Request = AiCall & Caller & { system: string; messages: Turn[] };

const aboutTokens =
  'Tokens such as [PERSON_n], [EMAIL_n] and [PHONE_n] stand for real names, addresses and numbers. Write them exactly as they stand wherever you mean that value.';

/** The switch stands among the agents' settings, and is on until the user turns it off. */
function masks(config: Config): boolean {
  return (config as { qvl?: { mask?: boolean } }).qvl?.mask !== false;
}

/** The people whom the user works with: they are no contacts, and stand on teams. */
function colleagues({ store }: App, { localOrgRoster }: Config, { entityType = '', entityId = '' }: Request): string[] {
  const record = isTableName(entityType) && entityId ? store.get(entityType, entityId) : null;
  const company = store.get('company', firstText(record ?? {}, 'companyId'));
  const teams = [record, company, store.get('org', 'org_main')].map((one) => teamOf(Object(one).accountTeam));
  return [...teams.flat(), ...(localOrgRoster ?? [])].flatMap(({ name }) => name?.trim() || []);
}

async function maskFor(app: App, config: Config, request: Request): Promise<Mask> {
  const people = await peopleIn(app, [request.system, ...request.messages.map(({ content }) => content)].join('\n'));
  return makeMask([ownName(config), ...colleagues(app, config, request), ...people].filter(Boolean));
}

function hidden(mask: Mask, { system, messages }: Request): Pick<Request, 'system' | 'messages'> {
  const masked = { system: mask.hide(system), messages: messages.map((turn) => ({ ...turn, content: mask.hide(turn.content) })) };
  if (!mask.isUsed()) return masked;
  const names = mask.names();
  const called = names && ` By first and last name, ${names}.`;
  return { ...masked, system: `${aboutTokens}${called}\n\n${masked.system}`.trim() };
}

/** One try at one destination, which decides for itself whether people are hidden and how much fits. */
async function attempt(app: App, to: Destination, request: Request): Promise<Generated | Failed> {
  const [config, since] = [app.loadConfig(), performance.now()];
  const mask = !isOwnServer(to.provider) && masks(config) ? await maskFor(app, config, request) : undefined;
  const whole = mask ? hidden(mask, request) : request;
  const charsBefore = inputChars(whole.system, whole.messages);
  const { system, messages, trimmed, systemCut, promptCut } = _clampAiRequest(whole.system, whole.messages, to.budget);
  const maxTokens = roomFor(request.kind, request.maxTokens);
  const result = unlessEmpty(
    await generateText(app.use(providers), to, { system, messages, picture: request.picture, maxTokens }),
    request.kind,
  );

  app.use(aiAudit)._aiEgressLog(config, {
    ...request,
    ...to,
    task: request.task || 'draft',
    taskUndeclared: !request.task,
    truncated: trimmed,
    charsBefore,
    cut: systemCut + promptCut,
    promptCut,
    ...(!result.ok && { ok: false, error: result.error, refused: result.refused }),
    promptChars: inputChars(system, messages),
    ms: performance.now() - since,
  });
  if (!result.ok) return result;
  const warning = trimmed && to.local && !request.toOthers ? _aiTruncWarning(charsBefore, to.budget) : '';
  return { ...result, text: warning + (mask?.reveal(result.text) ?? result.text) };
}

/** From here on, a request that an account can't take as a whole may be cut to what it takes. */
const longInput = 8000;

/** A try that is made again with less where all of it was more than the account may send in a minute. */
async function attemptThatFits(app: App, to: Destination, request: Request): Promise<Generated | Failed> {
  const whole = await attempt(app, to, request);
  const sent = Math.min(to.budget, inputChars(request.system, request.messages));
  if (whole.ok || !whole.tooLarge || sent < longInput) return whole;
  return attempt(app, { ...to, budget: Math.floor(sent * whole.tooLarge * 0.9) }, request);
}

async function _aiGenRaw(app: App, request: Request): Promise<Generation> {
  const to = app.use(providers).destination({ ...request, chars: inputChars(request.system, request.messages) });
  const first = await attemptThatFits(app, to, request);
  if (first.ok) return first;
  for (const next of first.tooLarge ? [] : app.use(providers).fallbacks(to, request.tier)) {
    const result = await attempt(app, next, request);
    if (result.ok) return result;
  }
  // What is wrong with the provider that the user chose is what they can mend.
  const isShutOut = first.refused || [401, 402, 403].includes(first.status);
  return { ok: false, error: first.error, ...(isShutOut && { shutOut: true }) };
}

/** A text with the user's own name where a model left it open. */
export const signedByUser = (config: Config, text: string): string =>
  signed(text, { name: ownName(config), company: _deriveOrg(config).orgName });

/** An answer as people outside may read it; one that is none is a failure. */
function forOthers(config: Config, said: Generated): Generation {
  const text = signedByUser(config, ownWords(said.text));
  const words = mailIn(text).body.slice(0, 200);
  return declined.test(words) ? { ok: false, error: `The AI wrote nothing, but said: “${words.slice(0, 160)}”` } : { ...said, text };
}

export function makeAi(app: App): Ai {
  return {
    // Behind the App Lock the keys read as empty, and an install with its own would pass for a managed one.
    _aiReady: () => !app.config.isLocked() && aiReady(app.loadConfig()),
    async _aiGen(call) {
      const feature = call.feature || (callerMark().startsWith(agentMark('')) ? callerMark() : '');
      const caller = feature ? { feature, featureAt: '' } : callerOf(new Error());
      if (!call.provider && !aiReady(app.loadConfig())) return noAiYet;
      const messages: Turn[] = call.messages?.length ? call.messages : call.prompt ? [{ role: 'user', content: call.prompt }] : [];
      if (!messages.length) return { ok: false, error: 'Empty prompt and no messages' };
      try {
        // Who the user is matters where a model writes or judges for them, not where it only reads.
        const isForThem = ['draft', 'analyze', 'agent'].includes(taskClass(call.task));
        const system = isForThem ? withPersona(app.loadConfig(), call.system ?? '') : (call.system ?? '');
        const said = await _aiGenRaw(app, { ...call, ...caller, system, messages });
        return said.ok && call.toOthers && call.kind !== 'json' ? forOthers(app.loadConfig(), said) : said;
      } catch (error) {
        return { ok: false, error: `The AI call failed: ${reasonOf(error)}` };
      }
    },
  };
}

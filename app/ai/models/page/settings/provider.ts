import { ask } from '#core/page/ask.ts';
import { drawInto, say, setValue, show, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import { aiTest } from '../../shared/persona.ts';
import { defaultLocalTasks, localModel, routePreview, runsHere, type PreviewRow } from '../../shared/routing.ts';
import { isVendor, vendors, type Vendor } from '../../shared/vendors.ts';

/** The configuration as the card read it, and what was saved since. */
export const _cfgCache: Config = {};

export const _AI_TASK_META: readonly [id: string, label: string, description: string][] = [
  ['extract', 'Pull out fields', 'Details of a lead, the figures of a pay plan.'],
  ['classify', 'Score and sort', 'Fit, lead quality, which mail needs an answer. Many small calls.'],
  ['summarize', 'Summarize', 'A thread or a note in a few lines.'],
  ['draft', 'Write in your voice', 'Emails that go out under your name. A local model is blander.'],
  ['analyze', 'Analyze', 'Deals and accounts: much to read, and much judgment.'],
  ['agent', 'Work with tools', 'The chat, when it looks into your book or changes it.'],
];
export const _AI_MODEL_HINTS: Record<string, [heavy: string, light: string]> = Object.fromEntries(
  Object.entries(vendors).map(([id, { model, light }]) => [id, [model, light]]),
);

const status = 'cfgAiStatus';
const allVendors = Object.keys(vendors) as Vendor[];
const provider = (): string => typed('cfgAiProvider');
const keyField = (vendor: string): string => `cfgAiKey${capital(vendor)}`;
const modeRadio = (): HTMLInputElement | null => document.querySelector('[name=cfgAiMode]:checked');
const localSettings = (): Config => ({ aiModelLocal: typed('cfgOllamaModel'), ollamaNumCtx: Number(typed('cfgOllamaCtx')) || 0 });

/** An empty list would silently mean that nothing runs here. */
function tickedTasks(): string[] {
  const ticked = [...document.querySelectorAll<HTMLInputElement>('#cfgAiTasks :checked')].map(({ value }) => value);
  return ticked.length ? ticked : (_cfgCache.aiLocalTasks ?? [...defaultLocalTasks]);
}

export function _aiKeysPaint(): void {
  for (const vendor of allVendors) {
    const label = document.querySelector(`label[for=${keyField(vendor)}]`);
    if (label)
      Object.assign(label, {
        id: `cfgAiKeyLbl${capital(vendor)}`,
        innerHTML: html`${vendors[vendor].name}${vendor === provider() && html` <b class="ai-first">first</b>`}`.text,
      });
  }
  const others = allVendors.filter((vendor) => vendor !== provider() && typed(keyField(vendor))).map((vendor) => vendors[vendor].name);
  drawInto(
    'cfgAiFallbackOrder',
    html`${others.length ? `(then ${others.join(', then ')})` : '(add another key to have somewhere to fall to)'}`,
  );
  setValue('cfgAiApiKey', isVendor(provider()) ? typed(keyField(provider())) : '');
}

/** Without a provider no key is used, so the first one that is typed chooses its own. */
export function _aiKeyTyped(vendor: Vendor): void {
  if (provider() || !typed(keyField(vendor))) return _aiKeysPaint();
  setValue('cfgAiProvider', vendor);
  _aiProviderChanged(true);
}

function endpointLine(aiCustomUrl: string): Html {
  const host = URL.parse(aiCustomUrl)?.hostname;
  if (!aiCustomUrl) return html``;
  if (!host) return html`<span class="late">That is not a valid URL.</span>`;
  if (runsHere({ aiCustomUrl }, 'custom')) return html`<span class="ok">● That endpoint is on THIS Mac — nothing will leave it.</span>`;
  return html`<span class="ai-first">◉ Calls will go to <b>${host}</b> — your machine, not a vendor’s. They leave this Mac, so they will appear in the outbound log, named as yours.</span>`;
}

export function _privateAiStatus(): void {
  drawInto('cfgPrivateAiStatus', endpointLine(typed('cfgAiCustomUrl')));
}

export function _privateAiToggle(): void {
  show('cfgPrivateAiCard', provider() === 'custom');
  show('cfgOllamaGetStarted', provider() === 'ollama');
  _privateAiStatus();
}

export function _aiProviderChanged(keepValues: boolean): void {
  const hints = _AI_MODEL_HINTS[provider()] ?? ['the provider default', 'the provider light default'];
  for (const [at, id] of ['cfgAiModel', 'cfgAiModelLight'].entries()) {
    // A model that was typed for one provider is wrong for the next.
    if (!keepValues) setValue(id, '');
    const unused = provider() === 'ollama' && 'Not used — the local model is set in Where your AI runs → Fine-tune below';
    document
      .getElementById(id)
      ?.setAttribute('placeholder', unused || (provider() ? `Leave blank for the default (${hints[at]})` : 'Pick a provider first'));
  }
  _aiKeysPaint();
  _privateAiToggle();
}

function useLine({ why, dest, bigDest, bigTruncates }: PreviewRow): string {
  if (dest === 'cloud') return why;
  return bigDest === 'cloud'
    ? 'What is too large for the local model goes to the cloud.'
    : bigTruncates
      ? 'What is too large for the local model is cut.'
      : '';
}

let previews = 0;
export async function _aiRoutePreview(): Promise<void> {
  const turn = ++previews;
  const answer = await ask(routePreview, {
    aiMode: modeRadio()?.value ?? 'cloud',
    aiProvider: provider(),
    aiLocalTasks: tickedTasks(),
    ...localSettings(),
  });
  if (!answer.ok || turn !== previews) return;
  for (const row of answer.rows) {
    drawInto(`cfgAiDest-${row.id}`, html`${row.dest === 'local' ? 'this computer' : 'cloud'}`);
    drawInto(`cfgAiUse-${row.id}`, html`${useLine(row)}`);
  }
}

export function _aiRenderTasks(): void {
  const ticked: readonly string[] = _cfgCache.aiLocalTasks ?? defaultLocalTasks;
  const rows = _AI_TASK_META.map(
    ([id, label, description]) => html`<div class="ai-task">
      ${checkbox({ label, value: id, checked: ticked.includes(id), change: call('_aiRenderTasks_persistThenRepaint') })}
      <span id="cfgAiDest-${id}" class="pill muted">…</span>
      <p class="hint">${description} <span id="cfgAiUse-${id}"></span></p>
    </div>`,
  );
  drawInto('cfgAiTasks', html`${rows}`);
  void _aiRoutePreview();
}

export async function _aiRenderTasks_persistThenRepaint(): Promise<void> {
  const [aiLocalTasks, focused] = [tickedTasks(), (document.activeElement as HTMLInputElement | null)?.value];
  if (await on._cfgSave({ aiLocalTasks }, status, { ms: 1500 })) Object.assign(_cfgCache, { aiLocalTasks });
  _aiRenderTasks();
  document.querySelector<HTMLElement>(`#cfgAiTasks [value="${CSS.escape(focused ?? '')}"]`)?.focus();
}

/** `isChosen` is false while the form is only being filled. */
export function _aiModeChanged(isChosen = true): void {
  const mode = modeRadio()?.value ?? 'cloud';
  show('cfgAiTaskBox', mode === 'auto');
  if (
    isChosen &&
    modeRadio()?.checkVisibility() &&
    mode !== 'cloud' &&
    provider() !== 'ollama' &&
    !localModel({ ..._cfgCache, ...localSettings() })
  ) {
    const msg =
      mode === 'local'
        ? 'Every AI call will be REFUSED until Ollama is set up below — that is the point of Local, but nothing works until it is. The “Don’t have Ollama yet?” box below has the two-step setup. Cloud mode needs none of this.'
        : 'The local half of Auto needs Ollama — the setup box below has the two steps. Until then those tasks fall back to cloud.';
    on.showToast({ kind: 'warning', title: 'No local model yet', msg });
    show('cfgOllamaGetStarted', true);
  }
  _aiRenderTasks();
}

const ownServer = (): ConfigChange => ({
  aiCustomUrl: typed('cfgAiCustomUrl'),
  aiCustomModel: typed('cfgAiCustomModel'),
  aiCustomKey: typed('cfgAiCustomKey') || null,
});

const whereItRuns = (): Config => ({
  aiMode: modeRadio()?.value ?? 'cloud',
  aiLocalTasks: tickedTasks(),
  ...localSettings(),
  ollamaModel: typed('cfgOllamaModel'),
});

/** What the form says, beside the user's own server. */
function given(): ConfigChange {
  const keys = Object.fromEntries(allVendors.map((vendor) => [vendors[vendor].key, typed(keyField(vendor)) || null]));
  const models = { aiModel: typed('cfgAiModel'), aiModelLight: typed('cfgAiModelLight'), aiWorkspaceId: typed('cfgAiWorkspaceId') };
  return { aiProvider: provider(), ...keys, ...models, ...whereItRuns() };
}

/** Notes what the form was drawn with: a key that another window or a walkthrough saves meanwhile stays. */
export function _aiFormDrawn(): void {
  void on._cfgShown(status, { ...given(), ...ownServer() });
}

export async function saveAiConfig(): Promise<boolean> {
  const where = whereItRuns();
  const isSaved = await on._cfgSave({ ...given(), ...(provider() === 'custom' && ownServer()) }, status);
  if (isSaved) {
    Object.assign(_cfgCache, where, { aiProvider: provider() });
    // The card "Where your AI runs" shows the same choice.
    void on._aiMixLoad();
  }
  return isSaved;
}

export async function testAiConfig(): Promise<void> {
  const apiKey = typed('cfgAiApiKey');
  if (!apiKey && !provider()) return say(status, '✗ Select a provider', 'late');
  // The address of one's own server and the local model are tested as they are saved.
  if (!isVendor(provider()) && !(await saveAiConfig())) return;
  say(status, '⏳ Testing…', 'soon');
  const answer = await ask(aiTest, { provider: provider(), apiKey, model: typed('cfgAiModel') });
  say(status, answer.ok ? `✓ ${answer.preview || 'Connection OK'}` : `✗ ${answer.error || 'Test failed'}`, answer.ok ? 'ok' : 'late');
}

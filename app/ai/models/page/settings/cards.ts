import { formFoot } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, iconButton, radio, sectionHead, select, textArea } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { _aiMode, localWindow } from '../../shared/routing.ts';
import { chosenProvider, keyOf, vendors, type Vendor } from '../../shared/vendors.ts';
import * as audit from './audit.ts';
import * as persona from './persona.ts';
import * as provider from './provider.ts';
import './settings.css';

type Own = typeof audit & typeof persona & typeof provider;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
for (const handlers of [audit, persona, provider]) expose(handlers);

const providers = [
  { value: '', label: 'None' },
  ...Object.entries(vendors).map(([value, { name }]) => ({ value, label: name })),
  { value: 'ollama', label: 'Ollama, on this computer' },
  { value: 'custom', label: 'A server of your own' },
];

export async function openProvider(place: HTMLElement): Promise<void> {
  const [config, now] = [provider._cfgCache, await on._cfgRead()];
  // A key that was taken out since is not shown any more.
  for (const key of Object.keys(config)) if (!Object.hasOwn(now, key)) Reflect.deleteProperty(config, key);
  Object.assign(config, now);
  const keys = (Object.entries(vendors) as [Vendor, { name: string }][]).map(([vendor, { name }]) =>
    field({
      label: name,
      type: 'password',
      value: keyOf(config, vendor),
      input: call('_aiKeyTyped', vendor),
      more: { id: `cfgAiKey${capital(vendor)}`, placeholder: 'API key' },
      ...(vendor === 'openai' && { end: button({ label: 'Ask for one', small: true, press: call('_requestApiKey', 'openai') }) }),
    }),
  );
  const mode = (value: string): Html =>
    radio({
      label: capital(value),
      value,
      name: 'cfgAiMode',
      checked: _aiMode(config) === value,
      change: call('_aiModeChanged'),
      more: { id: `cfgAiMode${capital(value)}` },
    });
  const preview = call('_aiRoutePreview');
  place.innerHTML = card({
    title: 'AI provider',
    body: html`${select({ label: 'Provider', value: chosenProvider(config), choices: providers, change: call('_aiProviderChanged', false), more: { id: 'cfgAiProvider' } })}
      ${field({ label: 'Model', value: config.aiModel, more: { id: 'cfgAiModel' } })}
      ${field({ label: 'For routine work', value: config.aiModelLight, more: { id: 'cfgAiModelLight' } })}
      ${keys}<input type="hidden" id="cfgAiApiKey" />
      <p id="cfgAiFallbackOrder" class="hint"></p>
      ${field({ label: 'Anthropic workspace ID', value: config.aiWorkspaceId, more: { id: 'cfgAiWorkspaceId', placeholder: 'Only for an identity-linked key' } })}
      <div id="cfgPrivateAiCard" hidden>
        ${field({ label: 'Its address', type: 'url', value: config.aiCustomUrl, input: call('_privateAiStatus'), more: { id: 'cfgAiCustomUrl', placeholder: 'https://' } })}
        ${field({ label: 'Its model', value: config.aiCustomModel, more: { id: 'cfgAiCustomModel' } })}
        ${field({ label: 'Its key', type: 'password', value: config.aiCustomKey, more: { id: 'cfgAiCustomKey', placeholder: 'Only where it needs one' } })}
        <p id="cfgPrivateAiStatus" class="hint" role="status"></p>
      </div>
      ${sectionHead({ title: 'Fine-tune where it runs' })}
      <div class="acts" role="radiogroup" aria-label="Where the AI runs">${['cloud', 'auto', 'local'].map(mode)}</div>
      ${field({ label: 'Local model', value: config.aiModelLocal || config.ollamaModel, change: preview, more: { id: 'cfgOllamaModel' } })}
      ${field({ label: 'Its window, in tokens', type: 'number', value: localWindow(config), change: preview, more: { id: 'cfgOllamaCtx', min: 1024 } })}
      <p id="cfgOllamaGetStarted" class="hint" hidden>
        <b>Don’t have Ollama yet?</b> Install it from ollama.com and start it. Then let “Where your AI runs” download the model that suits this computer.
      </p>
      <div id="cfgAiTaskBox" hidden><p>These run on this computer:</p><div id="cfgAiTasks"></div></div>
      ${formFoot('cfgAiStatus', button({ label: 'Save', kind: 'primary', press: call('saveAiConfig') }), button({ label: 'Test', kind: 'line', press: call('testAiConfig') }))}`,
  }).text;
  provider._aiProviderChanged(true);
  provider._aiModeChanged(false);
  provider._aiFormDrawn();
}

const presets = {
  Products: 'What you sell, and what each is good for',
  Pricing: 'Prices, terms and what may be discounted',
  'Customer stories': 'Who bought, why, and what came of it',
};

export async function openPersona(place: HTMLElement): Promise<void> {
  const config = await on._cfgRead();
  const told = persona.personaFields.map(([, id, label], at) => (at < 4 ? field : textArea)({ label, more: { id } }));
  const adders = Object.entries(presets).map(([label, preset]) =>
    button({ label: `+ ${label}`, small: true, press: call('aiLibraryAdd', label, preset) }),
  );
  place.innerHTML = card({
    title: 'AI persona',
    body: html`<p>What the AI is told about you and your business before it writes or judges anything.</p>
      ${select({ label: 'Your role', choices: [], change: call('_aiRoleChanged'), more: { id: 'aiPersonaRole' } })}
      <div id="aiPersonaRoleOther" hidden>${field({ label: 'In your words', more: { id: 'aiPersonaRoleCustom' } })}</div>
      ${told}
      ${sectionHead({ title: 'Knowledge library', actions: button({ label: '+ Text', small: true, press: call('aiLibraryAdd') }) })}
      <div id="aiKnowledgeLibrary"></div>
      <div class="acts">${adders}</div>
      ${sectionHead({ title: 'Prompt library', actions: button({ label: '+ Prompt', small: true, press: call('aiPromptAdd') }) })}
      <div id="aiPromptLibrary"></div>
      <details><summary>Ready-made prompts</summary><div id="aiSkillCatalog"></div></details>
      ${formFoot('aiPersonaSaveStatus', button({ label: 'Save AI Settings', kind: 'line', press: call('saveAiPersonaConfig') }), button({ label: 'Refresh Preview', press: call('aiPersonaPreview') }))}
      <pre id="aiPersonaPreviewEl" class="hint">${persona.noPreviewYet}</pre>`,
  }).text;
  persona._loadAiPersonaFields(config);
}

export function openAudit(place: HTMLElement): Promise<void> {
  const choices = [
    { value: '', label: 'Everything' },
    { value: 'left', label: 'What left this computer' },
    { value: 'actions', label: 'What it did to records' },
  ];
  place.innerHTML = card({
    title: 'AI audit log',
    actions: iconButton({ label: 'Read again', icon: 'refresh', small: true, press: call('loadAiAudit') }),
    body: html`${select({ label: 'Show', choices, change: call('loadAiAudit'), more: { id: 'aiAuditFilter' } })}<div id="aiAuditList" tabindex="0" role="group" aria-label="Entries"></div>`,
  }).text;
  return audit.loadAiAudit();
}

import { counted } from '#core/shared/counted.ts';
import type { SavedPrompt } from '#ai/models/shared/prompt-library.ts';
import { aiReady } from '#ai/models/shared/ready.ts';
import { isManaged } from '#ai/models/shared/vendors.ts';
import { ask } from '#core/page/ask.ts';
import { type MenuEntry, openMenu } from '#core/page/kit.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { _etApolloSelected } from './apollo.ts';
import { _etLighthouseSelected } from './lighthouse.ts';
import { _etAiPromptSelected } from './prompt.ts';
import { _etBulkTargetIds, hasTicked } from './targets.ts';

interface Settings {
  prompts: SavedPrompt[];
  ai: boolean;
  apollo: boolean;
  audits: boolean;
  /** Somebody can read a company's website. */
  reader: boolean;
}

export async function whatIsSet(): Promise<Settings> {
  const answer = await ask(readConfig, {});
  const config = 'ok' in answer ? {} : answer;
  const [ai, apollo] = [aiReady(config), Boolean(config.apolloApiKey)];
  return {
    prompts: config.aiPersona?.promptLibrary ?? [],
    ai,
    apollo,
    audits: Boolean(config.psiApiKey) || isManaged(config) || (config.psiBackend ?? 'api') !== 'api',
    reader: ai || apollo,
  };
}

function promptEntries({ ai, prompts }: Settings): MenuEntry[] {
  if (!ai) return [{ label: 'Ask an AI — none is set up yet', icon: 'sparkle', disabled: true }];
  if (!prompts.length) return [{ label: 'Ask an AI — no prompt is saved yet', icon: 'sparkle', disabled: true }];
  return prompts.map((prompt) => ({ label: prompt.name, icon: 'sparkle', run: () => _etAiPromptSelected('company', prompt) }));
}

/** Offers what can be found out about many companies at once. */
export async function _coRuns(pressed: Element): Promise<void> {
  const settings = await whatIsSet();
  const count = _etBulkTargetIds('company').length;
  const heading = `${hasTicked('company') ? '' : 'All '}${counted(count, 'company', 'companies')}`;
  openMenu(
    pressed,
    [
      { heading },
      ...promptEntries(settings),
      'line',
      {
        label: settings.apollo ? 'Fill in from Apollo' : 'Fill in from Apollo — no key is set yet',
        icon: 'download',
        disabled: !settings.apollo,
        run: () => _etApolloSelected('company'),
      },
      {
        label: settings.audits ? 'Audit websites' : 'Audit websites — no PageSpeed key is set yet',
        icon: 'torch',
        disabled: !settings.audits,
        run: () => _etLighthouseSelected('company'),
      },
    ],
    'Research',
  );
}

import { expect, test, vi } from 'vitest';
import { openFrame } from '#core/page/testing.ts';
import type { AiPersona } from '../../shared/prompt-library.ts';

const prompt = (name: string) => ({ name, prompt: `${name}?`, showOnContact: true, webSearch: false });
let stored: AiPersona = { role: 'Founder', industry: 'Software', promptLibrary: [prompt('Why now')] };
const _cfgSave = vi.fn(({ aiPersona }: { aiPersona: AiPersona }) => {
  stored = aiPersona;
  return Promise.resolve(true);
});
Object.assign(window, { _cfgSave, _cfgRead: () => Promise.resolve({ aiPersona: stored }), showToast: () => {} });
const { openPersona } = await import('./cards.ts');
const { _aiEntryEdit, _aiRoleChanged, aiLibraryAdd, aiPromptAdd, aiSkillAdd, saveAiPersonaConfig } = await import('./persona.ts');

async function open(): Promise<void> {
  openFrame();
  await openPersona(document.body.appendChild(document.createElement('div')));
}

test('what was added to the libraries and not saved is there again after a look at another page, beside what came meanwhile', async () => {
  await open();
  aiLibraryAdd('Pricing');
  _aiEntryEdit('knowledge', 0, 'content', 'A seat is 40 EUR a month');
  aiSkillAdd('first-mail');
  aiPromptAdd();
  _aiEntryEdit('prompts', 2, 'prompt', 'Who else sells ice?');
  (document.getElementById('aiPersonaRole') as HTMLSelectElement).value = 'Consultant';
  _aiRoleChanged();
  stored = { ...stored, industry: 'Hotels', promptLibrary: [prompt('Why now'), prompt('Of a pack')] };
  await open();
  await saveAiPersonaConfig();
  expect(stored).toMatchObject({ role: 'Consultant', industry: 'Hotels' });
  expect(stored.knowledgeLibrary).toEqual([{ label: 'Pricing', content: 'A seat is 40 EUR a month', enabled: true }]);
  expect(stored.promptLibrary?.map(({ name }) => name)).toEqual(['Why now', 'First email', 'Who else sells ice?', 'Of a pack']);
  // Once all is saved, the card shows what is stored.
  stored = { role: 'Founder', promptLibrary: [] };
  await open();
  expect([(document.getElementById('aiPersonaRole') as HTMLSelectElement).value, document.querySelector('.ai-entry')]).toEqual([
    'Founder',
    null,
  ]);
});

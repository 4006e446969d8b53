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
const { _aiEntryEdit, _aiEntryRemove, _aiRoleChanged, aiLibraryAdd, aiPromptAdd, aiSkillAdd, saveAiPersonaConfig } =
  await import('./persona.ts');

async function open(): Promise<void> {
  openFrame();
  await openPersona(document.body.appendChild(document.createElement('div')));
}

test('a text of the library that is too long for the AI says so', async () => {
  await open();
  const said = (): (string | null)[] => [...document.querySelectorAll('#aiKnowledgeLibrary .ai-read')].map((line) => line.textContent);
  for (const [at, length] of [4000, 30_000, 5000, 10].entries()) {
    aiLibraryAdd('Prices');
    _aiEntryEdit('knowledge', at, 'content', 'x'.repeat(length));
  }
  const part = (read: string, all: string): string => `The AI is given the first ${read} of these ${all} characters.`;
  const none = 'The texts above leave no room for this one: the AI is not given it.';
  expect(said()).toEqual(['', part('4,000', '30,000'), part('944', '5,000'), none]);
  _aiEntryEdit('knowledge', 1, 'enabled', false);
  expect(said()).toEqual(['', '', part('4,000', '5,000'), '']);
  for (let at = 3; at >= 0; at--) _aiEntryRemove('knowledge', at);
});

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

test('a text that was taken out of the library comes back by Undo', async () => {
  await open();
  aiLibraryAdd('Terms');
  const texts = (): string[] => [...document.querySelectorAll<HTMLTextAreaElement>('#aiKnowledgeLibrary textarea')].map((one) => one.value);
  const at = texts().length - 1;
  _aiEntryEdit('knowledge', at, 'content', 'Thirty days net');
  _aiEntryRemove('knowledge', at);
  expect(texts()).not.toContain('Thirty days net');
  [...document.querySelectorAll<HTMLElement>('#toasts button')].findLast((one) => one.textContent === 'Undo')?.click();
  expect(texts()).toContain('Thirty days net');
});

import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { drawInto, say, setValue, show, typed } from '#core/page/form-lines.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, icon, iconButton, row, sectionHead, textArea } from '#core/page/kit.ts';
import { offerBack } from '#core/page/way-back.ts';
import type { Config } from '#core/shared/config.ts';
import { grouped } from '#core/shared/counted.ts';
import { knowledgeRead, type Knowledge } from '../../shared/knowledge.ts';
import { AI_SKILL_CATALOG, personaPreview, type Skill } from '../../shared/persona.ts';
import type { AiPersona, SavedPrompt } from '../../shared/prompt-library.ts';

type Entry = Knowledge & { _preset?: string };
type List = 'knowledge' | 'prompts';

/** What is being edited; nothing of it is stored until the card is saved. */
export let _aiLibraryEntries: Entry[] = [];
export let _aiPromptEntries: SavedPrompt[] = [];
/** The names of the prompts that the card was drawn with: others were added elsewhere since, and stay. */
let loadedNames = new Set<string>();
/** What the fields said then: of the others, a walkthrough or another window may have written one since. */
let drawn: AiPersona = { knowledgeLibrary: [], promptLibrary: [] };
/** The role that was chosen and not saved yet. */
let chosenRole: string | undefined;

const ownRoles = [
  'Account executive',
  'Sales development rep',
  'Account manager',
  'Sales manager',
  'Founder',
  'Consultant',
  'Partner manager',
];
export const personaFields: readonly [key: keyof AiPersona, id: string, label: string][] = [
  ['industry', 'aiPersonaIndustry', 'Industry'],
  ['companyName', 'aiPersonaCompanyName', 'Company'],
  ['targetCustomer', 'aiPersonaTargetCustomer', 'You sell to'],
  ['contacts', 'aiPersonaContacts', 'You deal with'],
  ['valueProp', 'aiPersonaValueProp', 'What they gain'],
  ['customInstructions', 'aiPersonaInstructions', 'Instructions'],
];
export const noPreviewYet = '(click Refresh Preview to see what the AI will receive)';

const isInLibrary = (name: string): boolean => _aiPromptEntries.some((entry) => entry.name.toLowerCase() === name.toLowerCase());

/** Draws the list of roles, those of the installed packs on top; true when there are any. */
export function _packRolesApply(): boolean {
  const ofPacks = (on._packRoles ?? []).filter(Boolean);
  const options = (roles: string[]): Html[] => roles.map((role) => html`<option>${role}</option>`);
  const others = options(ownRoles.filter((role) => !ofPacks.includes(role)));
  const roles = ofPacks.length
    ? html`<optgroup label="Your work">${options(ofPacks)}</optgroup><optgroup label="Other roles">${others}</optgroup>`
    : others;
  const chosen = typed('aiPersonaRole');
  drawInto('aiPersonaRole', html`<option value="">— select a role —</option>${roles}<option value="other">Other (describe below)</option>`);
  setValue('aiPersonaRole', chosen);
  return ofPacks.length > 0;
}

export function _aiRoleChanged(): void {
  chosenRole = typed('aiPersonaRole');
  showOwnWords();
}
const showOwnWords = (): void => show('aiPersonaRoleOther', typed('aiPersonaRole') === 'other');

export function _aiEntryEdit(list: List, at: number, key: string, given: string | boolean): void {
  Object.assign((list === 'prompts' ? _aiPromptEntries : _aiLibraryEntries)[at] ?? {}, { [key]: given });
  if (list === 'knowledge') sayWhatIsRead();
}

export function _aiEntryRemove(list: List, at: number): void {
  const entries = (): (Entry | SavedPrompt)[] => (list === 'prompts' ? _aiPromptEntries : _aiLibraryEntries);
  const redrawn = (): void => {
    _renderAiLibrary();
    _renderAiPrompts();
  };
  const [entry] = entries().splice(at, 1);
  redrawn();
  if (!entry) return;
  const [name, text] = 'prompt' in entry ? [entry.name, entry.prompt] : [(entry as Entry).label, (entry as Entry).content];
  if (text?.trim()) offerBack(`${name?.trim() || 'Text'} removed`, { list: entries, at, entry, redrawn });
}

function entry(
  list: List,
  at: number,
  [nameKey, name]: [string, string?],
  [textKey, text, placeholder]: [string, string?, string?],
  ticks: [key: string, label: string, isOn: boolean][],
): Html {
  const remove = iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_aiEntryRemove', list, at) });
  return html`<div class="ai-entry">
    ${field({ label: 'Name', value: name, input: call('_aiEntryEdit', list, at, nameKey, value), end: remove })}
    ${textArea({ label: 'Text', bare: true, value: text, input: call('_aiEntryEdit', list, at, textKey, value), more: { placeholder } })}
    ${list === 'knowledge' && html`<p class="hint ai-read" role="status"></p>`}
    <div class="acts">${ticks.map(([key, label, isOn]) => checkbox({ label, checked: isOn, change: call('_aiEntryEdit', list, at, key, checked) }))}</div>
  </div>`;
}

/** Says below each text of the library how much of it the AI is given, where that is not all. */
function sayWhatIsRead(): void {
  const read = knowledgeRead(_aiLibraryEntries);
  document.querySelectorAll('#aiKnowledgeLibrary .ai-read').forEach((line, at) => {
    const [{ content = '', enabled } = {}, { length } = ''] = [_aiLibraryEntries[at], read[at]];
    const isCut = enabled !== false && content.trim() !== '' && length < content.length;
    const part = length ? `The AI is given the first ${grouped(length)} of these ${grouped(content.length)} characters.` : '';
    line.textContent = isCut ? part || 'The texts above leave no room for this one: the AI is not given it.' : '';
  });
}

export function _renderAiLibrary(): void {
  const one = ({ label, content, enabled, _preset }: Entry, at: number): Html =>
    entry('knowledge', at, ['label', label], ['content', content, _preset], [['enabled', 'The AI may use it', enabled !== false]]);
  drawInto('aiKnowledgeLibrary', html`${_aiLibraryEntries.map(one)}`);
  sayWhatIsRead();
}

export function _renderAiPrompts(): void {
  const one = ({ name, prompt, showOnContact, webSearch }: SavedPrompt, at: number): Html =>
    entry(
      'prompts',
      at,
      ['name', name],
      ['prompt', prompt, 'May hold {{company}}, {{contact}}, {{url}} and {{industry}}'],
      [
        ['showOnContact', 'Offer on record pages', Boolean(showOnContact)],
        ['webSearch', 'Search the web', Boolean(webSearch)],
      ],
    );
  drawInto('aiPromptLibrary', html`${_aiPromptEntries.map(one)}`);
  _renderSkillCatalog();
}

export function aiLibraryAdd(label = '', preset = ''): void {
  _aiLibraryEntries.push({ label, content: '', _preset: preset });
  _renderAiLibrary();
  document.querySelector('#aiKnowledgeLibrary > :last-child')?.scrollIntoView({ behavior: gliding(), block: 'nearest' });
}

export function aiPromptAdd(): void {
  _aiPromptEntries.push({ name: '', prompt: '', showOnContact: true });
  _renderAiPrompts();
  document.querySelector<HTMLElement>('#aiPromptLibrary > :last-child input')?.focus();
}

export function _skillCatalogAll(): Skill[] {
  const ofPacks = (on._packSkills ?? []).filter(({ key, name }) => key && name);
  const described = ({ prompt }: SavedPrompt): string => prompt.replace(/\s+/g, ' ').slice(0, 110) + (prompt.length > 110 ? '…' : '');
  return [...ofPacks.map((skill) => ({ ...skill, cat: 'For your work', desc: described(skill) })), ...AI_SKILL_CATALOG];
}

export function _renderSkillCatalog(): void {
  const one = ({ key, name, desc, webSearch }: Skill): Html =>
    row({
      title: html`<span class="row"><span class="cut">${name}</span>${webSearch && html`<span title="Uses web search">${icon('search', 'xs')}</span>`}</span>`,
      detail: desc,
      actions: isInLibrary(name)
        ? html`<span class="ok">✓ Added</span>`
        : button({ label: '+ Add', small: true, press: call('aiSkillAdd', key) }),
    });
  const groups = [...Map.groupBy(_skillCatalogAll(), ({ cat }) => cat)];
  drawInto('aiSkillCatalog', html`${groups.map(([title, skills]) => html`${sectionHead({ title })}${skills.map(one)}`)}`);
}

export function aiSkillAdd(key: string): void {
  const skill = _skillCatalogAll().find((one) => one.key === key);
  if (!skill) return;
  const { name, prompt, showOnContact, webSearch } = skill;
  if (isInLibrary(name)) on.showToast({ kind: 'info', title: `${name} is already in your library` });
  else {
    _aiPromptEntries.push({ name, prompt, showOnContact: showOnContact !== false, webSearch: Boolean(webSearch) });
    on.showToast({ kind: 'success', title: `${name} added`, msg: 'Click Save AI Settings to keep it.' });
  }
  _renderAiPrompts();
}

/** The prompts that another window, a pack or an assistant added since the card was drawn. */
function takeAdded(stored: SavedPrompt[]): void {
  _aiPromptEntries.push(...stored.filter(({ name }) => !loadedNames.has(name) && !isInLibrary(name)));
}

/** Fills the card. What was changed in its lists and not saved stays. */
export function _loadAiPersonaFields({ aiPersona = {} }: Config): void {
  const { role = '', roleCustom = '', knowledgeLibrary = [], promptLibrary = [] } = aiPersona;
  _packRolesApply();
  setValue('aiPersonaRole', role);
  // A role that the list no longer offers lives on in the user's own words.
  const isOther = role ? typed('aiPersonaRole') !== role : roleCustom !== '';
  if (isOther) setValue('aiPersonaRole', 'other');
  setValue('aiPersonaRoleCustom', (isOther && role) || roleCustom);
  for (const [key, id] of personaFields) if (aiPersona[key]) setValue(id, String(aiPersona[key]));
  const edited = changedSince(drawn, libraries(_aiLibraryEntries, _aiPromptEntries));
  if (!edited.knowledgeLibrary) _aiLibraryEntries = structuredClone(knowledgeLibrary);
  if (edited.promptLibrary) takeAdded(promptLibrary);
  else [_aiPromptEntries, loadedNames] = [structuredClone(promptLibrary), new Set()];
  for (const { name } of promptLibrary) loadedNames.add(name);
  _renderAiLibrary();
  _renderAiPrompts();
  drawn = { ..._readAiPersonaFields(), role, roleCustom, ...libraries(knowledgeLibrary, promptLibrary) };
  if (chosenRole !== undefined) setValue('aiPersonaRole', chosenRole);
  showOwnWords();
}

/** The two lists as they are stored. */
function libraries(knowledge: Entry[], prompts: SavedPrompt[]): Required<Pick<AiPersona, 'knowledgeLibrary' | 'promptLibrary'>> {
  return {
    knowledgeLibrary: knowledge
      .filter(({ label, content }) => label || content)
      .map(({ label = '', content = '', enabled }) => ({ label, content, enabled: enabled !== false })),
    promptLibrary: prompts
      .filter(({ name, prompt }) => name || prompt)
      // The menus that offer it show its name.
      .map((saved) => ({
        ...saved,
        name: saved.name.trim() || saved.prompt.trim().slice(0, 40),
        showOnContact: Boolean(saved.showOnContact),
        webSearch: Boolean(saved.webSearch),
      })),
  };
}

export function _readAiPersonaFields(): AiPersona {
  const isOther = typed('aiPersonaRole') === 'other';
  return {
    role: isOther ? '' : typed('aiPersonaRole'),
    roleCustom: isOther ? typed('aiPersonaRoleCustom') : '',
    ...Object.fromEntries(personaFields.map(([key, id]) => [key, typed(id)])),
    ...libraries(_aiLibraryEntries, _aiPromptEntries),
  };
}

export async function aiPersonaPreview(): Promise<void> {
  drawInto('aiPersonaPreviewEl', html`Loading...`);
  const answer = await ask(personaPreview, {});
  drawInto(
    'aiPersonaPreviewEl',
    html`${answer.ok ? answer.context || '(no context — fill in your AI Persona settings above)' : `Error: ${answer.error}`}`,
  );
}

export async function saveAiPersonaConfig(): Promise<void> {
  const now = await on._cfgRead().catch((error: Error) => say('aiPersonaSaveStatus', `Error: ${error.message}`, 'late'));
  if (!now) return;
  const { aiPersona: stored } = now;
  takeAdded(stored?.promptLibrary ?? []);
  const aiPersona = _readAiPersonaFields();
  if (
    !(await on._cfgSave({ aiPersona: { ...stored, ...changedSince(drawn, aiPersona) } }, 'aiPersonaSaveStatus', {
      ms: 2500,
      failed: 'Error',
    }))
  )
    return;
  [drawn, chosenRole] = [aiPersona, undefined];
  // What is typed from here on is not saved yet, and Settings puts it back.
  for (const [key, id] of [['roleCustom', 'aiPersonaRoleCustom'] as const, ...personaFields])
    Object.assign(document.getElementById(id) ?? {}, { defaultValue: aiPersona[key] });
  loadedNames = new Set(aiPersona.promptLibrary?.map(({ name }) => name));
  _renderAiPrompts();
  if (document.getElementById('aiPersonaPreviewEl')?.textContent !== noPreviewYet) await aiPersonaPreview();
}

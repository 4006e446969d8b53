import { route, type Refused, type Route } from '#core/shared/route.ts';
import type { SavedPrompt } from '#ai/models/shared/prompt-library.ts';

export interface PromptArgument {
  name: string;
  /** May end in "(default …)". */
  description: string;
  required: boolean;
}
/** A prompt as plain data; `{{name}}` in its template stands for an argument. */
export interface PromptTemplate {
  name: string;
  description: string;
  arguments: PromptArgument[];
  template: string;
}
export type PackPrompt = PromptTemplate & { pack: string; from: string };

const variable = /\{\{\s*([\w.]+)\s*\}\}/g;
/** What the app fills in from a record, beside `notes`. */
const recordVariables: Record<string, string> = {
  company: 'The account (name or id)',
  contact: 'The person (name or id)',
  url: 'The account’s website',
  industry: 'The account’s industry',
};
const variablesIn = (text: string): string[] => [...new Set([...text.matchAll(variable)].map(([, name = '']) => name))];
const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();
const isOfPack = ({ origin }: SavedPrompt): boolean => origin?.startsWith('pack:') === true;

export function isNamed(name: string): (prompt: SavedPrompt) => boolean {
  return (prompt) => prompt.name?.trim().toLowerCase() === name.trim().toLowerCase();
}

export function fill({ template, arguments: known }: PromptTemplate, given: Record<string, string | undefined>): string {
  return template.replace(variable, (_, name: string) => {
    const description = known.find((one) => one.name === name)?.description ?? '';
    return (Object.hasOwn(given, name) && given[name]?.trim()) || (/\(default ([^)]*)\)/.exec(description)?.[1] ?? '');
  });
}

function mcpNameOf(name: string): string {
  return `my_${(name.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).join('_')}`;
}

function asPrompt({ name, prompt, webSearch }: SavedPrompt): PromptTemplate & { mine: true } {
  const used = variablesIn(prompt);
  const [ofCompany, ofContact] = [used.includes('company'), used.includes('contact')];
  const head = [
    `This is the user’s prompt “${name}” from their zovira prompt library.`,
    (ofCompany || ofContact) &&
      `First find ${ofCompany ? '{{company}}' : '{{contact}}'} with search_records and read get_record_context on it${ofCompany && ofContact ? ', and on {{contact}} when a person is named' : ''}; use what the book says as the notes.`,
    webSearch && 'Search the web as well where you can, and keep what you find apart from what the book says, with sources.',
  ];
  return {
    name: mcpNameOf(name),
    description: `Your prompt: ${name} — ${oneLine(prompt).slice(0, 120)}`,
    mine: true,
    arguments: used.flatMap((one) =>
      Object.hasOwn(recordVariables, one) ? [{ name: one, description: recordVariables[one]!, required: one === 'company' }] : [],
    ),
    template: `${head.filter(Boolean).join(' ')}\n\n${prompt.replace(/\{\{\s*notes\s*\}\}/g, '(the notes from get_record_context)')}`,
  };
}

/** The user's prompts as an outside assistant is offered them. */
export function asPrompts(library: readonly SavedPrompt[]): PromptTemplate[] {
  const prompts = library.filter((entry) => entry.name && entry.prompt && !isOfPack(entry)).map(asPrompt);
  return prompts.filter((prompt) => prompt.name !== 'my_' && prompts.find(({ name }) => name === prompt.name) === prompt);
}

export interface PromptToSave {
  name?: string;
  prompt?: string;
  show_on_record?: boolean;
  web_search?: boolean;
  replace?: boolean;
}
export interface PromptSaved {
  ok: true;
  saved: SavedPrompt;
  replaced: boolean;
  /** The name under which the assistant is offered it. */
  mcpName: string;
}

function faultOf(name: string, prompt: string): string {
  if (!name) return 'name is required';
  if (!prompt) return 'prompt is required';
  if (prompt.length > 6000) return 'the prompt is too long (6,000 characters at most)';
  const unknown = variablesIn(prompt).filter((one) => one !== 'notes' && !Object.hasOwn(recordVariables, one));
  if (!unknown.length) return '';
  return `zovira fills only {{company}}, {{contact}}, {{url}}, {{industry}} and {{notes}} from a record; not ${unknown.map((one) => `{{${one}}}`).join(', ')}. Write those parts out in words.`;
}

/** The library with one more prompt of the assistant's. */
export function save(
  library: readonly SavedPrompt[],
  sent: PromptToSave,
  now: number,
): (PromptSaved & { library: SavedPrompt[] }) | Refused {
  const [name, prompt] = [
    oneLine(sent.name ?? '')
      .slice(0, 60)
      .trim(),
    sent.prompt?.trim() ?? '',
  ];
  const fault = faultOf(name, prompt);
  if (fault) return { ok: false, error: fault };
  const old = library.find(isNamed(name));
  if (old && isOfPack(old)) return { ok: false, error: `"${name}" came with a pack and is not replaced; save under another name` };
  if (old && sent.replace !== true)
    return {
      ok: false,
      error: `a prompt named "${name}" is already in the library; ask the user whether to replace it (replace: true) or pick another name`,
    };
  // The assistant is offered only the first of two that it would know by one name.
  const alike = !old && library.find((one) => one.name && one.prompt && !isOfPack(one) && mcpNameOf(one.name) === mcpNameOf(name));
  if (alike) return { ok: false, error: `"${name}" differs from your prompt "${alike.name}" only in its signs; save under another name` };
  const flags = { showOnContact: sent.show_on_record !== false, webSearch: sent.web_search === true };
  const saved = { ...old, name, prompt, ...flags, origin: 'claude', savedAt: new Date(now).toISOString() };
  return {
    ok: true,
    saved,
    replaced: Boolean(old),
    mcpName: mcpNameOf(name),
    library: old ? library.with(library.indexOf(old), saved) : [...library, saved],
  };
}

export const packPromptList: Route<object, { ok: true; packs: string[]; prompts: PackPrompt[] }> = route('GET', '/api/mcp/prompts');

const path = '/api/mcp/library';
export const libraryList: Route<
  object,
  { ok: true; prompts: PromptTemplate[]; library: { name: string; origin: string; savedAt: string | null }[] }
> = route('GET', path);
export const savePrompt: Route<PromptToSave, PromptSaved> = route('POST', path);
/** Takes out only what the assistant saved. */
export const removePrompt: Route<{ remove: true; name: string }, { ok: true; removed: number }> = route('POST', path);

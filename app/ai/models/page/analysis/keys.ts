import type { Note } from '#book/notes/shared/note.ts';
import type { SavedPrompt } from '../../shared/prompt-library.ts';

/** What a prompt may name of the record that it is run on. */
export interface PromptFacts {
  company?: string;
  contact?: string;
  url?: string;
  industry?: string;
}
const anyContact = 'the primary external contact at the company';

/** Fills what a saved prompt asks of the record. */
export function _aiaResolvePrompt(prompt: string, { company = '', contact, url = '', industry = '' }: PromptFacts): string {
  const filled = {
    '{{company}}': company,
    '{{contact}}': contact || anyContact,
    '{{url}}': url,
    '{{industry}}': industry,
    '{{notes}}': '',
  };
  return Object.entries(filled).reduce((text, [token, value]) => text.replaceAll(token, () => value), prompt);
}

const plain = (name: string): string => name.trim().toLowerCase();
const ofKind: { readonly [kind: string]: string } = { ai_chat: '__chat__', ai_doc_summary: '__doc__', ai_note: '__note__' };

/** Under which analysis a run is listed: its prompt, or its kind where it names none. */
export function _aiaRunKey({ promptName, kind = '' }: Pick<Note, 'promptName' | 'kind'>, library: readonly SavedPrompt[] = []): string {
  if (!promptName) return (Object.hasOwn(ofKind, kind) && ofKind[kind]) || '__summary__';
  const name = plain(promptName);
  if (name === 'next action') return 'next best action';
  // A run for one meeting is named by its prompt, then the meeting.
  const at = name.indexOf(' — ');
  const prompt = at > 0 ? name.slice(0, at) : '';
  return prompt && library.some((saved) => plain(saved.name) === prompt) ? prompt : name;
}

import type { Config } from '#core/shared/config.ts';
import type { AiPersona } from './prompt-library.ts';

export type Knowledge = NonNullable<AiPersona['knowledgeLibrary']>[number];

const budget = 9000;
const longestEntry = 4000;
/** With less room than this, an entry would be little more than its heading. */
const leastRoom = 200;

const headingOf = ({ label }: Knowledge): string => `\n\n=== KNOWLEDGE: ${label || 'entry'} ===\n`;

/** What a model is given of each text: all of it, its beginning, or nothing. */
export function knowledgeRead(library: readonly Knowledge[]): string[] {
  let room = budget;
  return library.map((entry) => {
    const isRead = room > leastRoom && entry?.enabled !== false && typeof entry?.content === 'string' && entry.content.trim() !== '';
    const text = isRead ? entry.content!.slice(0, Math.min(longestEntry, room)) : '';
    if (text) room -= headingOf(entry).length + text.length;
    return text;
  });
}

/** The user's reference texts, to be appended to a system prompt; empty when there are none. */
export function _knowledgeLibraryExtra({ aiPersona }: Config): string {
  const library = Array.isArray(aiPersona?.knowledgeLibrary) ? aiPersona.knowledgeLibrary : [];
  return knowledgeRead(library)
    .map((text, at) => text && headingOf(library[at]!) + text)
    .join('');
}

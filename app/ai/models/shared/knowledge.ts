import type { Config } from '#core/shared/config.ts';

const budget = 9000;
const longestEntry = 4000;
/** With less room than this, an entry would be little more than its heading. */
const leastRoom = 200;

/** The user's reference texts, to be appended to a system prompt; empty when there are none. */
export function _knowledgeLibraryExtra({ aiPersona }: Config): string {
  let extra = '';
  for (const entry of Array.isArray(aiPersona?.knowledgeLibrary) ? aiPersona.knowledgeLibrary : []) {
    const room = budget - extra.length;
    if (room <= leastRoom) break;
    if (entry?.enabled === false || typeof entry?.content !== 'string' || !entry.content.trim()) continue;
    extra += `\n\n=== KNOWLEDGE: ${entry.label || 'entry'} ===\n${entry.content.slice(0, Math.min(longestEntry, room))}`;
  }
  return extra;
}

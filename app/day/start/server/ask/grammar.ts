/** What a typed request asks for, by its words alone. */
import type { Understood } from '../../shared/ask.ts';
import { act } from './acts.ts';
import { day } from './day.ts';
import { listings } from './homes.ts';
import { list } from './lists.ts';
import { search } from './records.ts';
import { plain, type Reader, type Speech } from './speech.ts';

const home: Reader = (text) => (/^(?:go )?(?:home|start|dashboard)$/.test(text) ? { view: 'home' } : undefined);
const board: Reader = (text) =>
  /^(?:(?:show|see) )?(?:me )?(?:my |the |all )*(?:buyer )?matches$/.test(text) ? { view: 'mboard' } : undefined;

/** Long texts are told, not asked. */
const longest = 160;

/** The view that answers a text; nothing for one that only the assistant may understand. */
export function understand(typed: string, speech: Speech): Understood | undefined {
  const text = plain(typed);
  if (!text || text.length > longest) return undefined;
  for (const read of [home, board, act, day, listings, list, search]) {
    const found = read(text, speech, typed.trim());
    if (found) return found;
  }
  return undefined;
}

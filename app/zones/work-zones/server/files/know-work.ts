// What a Work Zone's page says, in the pieces that its chat answers from.
import { eachInSteps } from '#core/server/pause.ts';
import { phrase } from '#core/shared/phrase.ts';
import { chunks, lengthOf } from '#zones/builder/shared/ask/rules.ts';
import { items } from '#zones/campaigns/shared/items.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { AskBundle } from '#zones/hub/shared/extras.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { STATE_WORDS, type WorkAccount } from '#zones/hub/shared/work.ts';
import { day } from '../../shared/sections/lines.ts';

export type AnswerPiece = AskBundle['know'][number];

/** The page may fill as much room with its words. */
const mostOfPage = 300_000;
const kinds: { readonly [kind: string]: string } = { note: 'Note', email: 'Email', call: 'Call', meeting: 'Meeting' };

/** An account's days, with an entry a line. */
export function logText(days: Block['log']): string {
  const told = (days ?? []).flatMap(({ day: date = '', items: entries = [] }) => {
    const lines = entries.map(({ k = '', t = '', x = '', ai }) => {
      const label = (Object.hasOwn(kinds, k) ? kinds[k] : 'Entry') + (ai ? ' (AI summary)' : '');
      return `- ${label}${phrase(': ', t.slice(0, 160))}${phrase(' -- ', x.replace(/\s*\n\s*/g, ' '))}`;
    });
    return lines.length ? [date.slice(0, 10), ...lines, ''].join('\n') : [];
  });
  return told.join('\n').trim();
}

const listed = (title: string, parts: readonly string[]): string => phrase(`${title}: `, parts.filter(Boolean).join('; '));

/** The account's facts, which its sections need not say again. */
function factsOf(account: WorkAccount): string {
  const { status, why, industry, address, website, upcoming = [], opps = [], team = [], contacts = [], todos = [], target } = account;
  const deals = opps.map(({ name, stage, amount, closeDate }) =>
    [name, stage, amount && amount.toLocaleString('en-US'), phrase('closes ', closeDate)].filter(Boolean).join(', '),
  );
  const person = ({ name = '', title, role, email }: { name?: string; title?: string; role?: string; email?: string }): string =>
    [name, title || role, email].filter(Boolean).join(', ');
  return [
    `The account stands under ${status === 'previous' ? 'previous' : 'current'} accounts${phrase(' (', why, ')')}.`,
    listed('About', [industry ?? '', address ?? '', website ?? '']),
    listed('Deals', deals),
    listed(
      'Meetings ahead',
      upcoming.map(({ at, label }) => `${day(at)}${phrase(', ', label)}`),
    ),
    target && `It is a target. Where it stands: ${STATE_WORDS[target.state]}`,
    listed('Account team', team.map(person)),
    listed('Contacts', contacts.map(person)),
    listed(
      'To do',
      todos.map(({ text, subject = '', due }) => `${text || subject}${phrase(' by ', due)}`),
    ),
  ]
    .filter(Boolean)
    .join('\n');
}

export interface PageWords {
  pieces: AnswerPiece[];
  sections: number;
  accounts: number;
  chars: number;
  /** The accounts of which some sections found no room. */
  cut: string[];
}

export async function knowWork(content: ZonePayload): Promise<PageWords> {
  const found: PageWords = { pieces: [], sections: 0, accounts: 0, chars: 0, cut: [] };
  const told = new Set<string>();
  const leftOut = new Set<string>();
  const add = (t: string, g: string, text: string): boolean => {
    if (found.chars + text.length > mostOfPage) {
      leftOut.add(g || t);
      return false;
    }
    // A heading is no file name, whose ending would go.
    const pieces = chunks('page', text).map(({ x }): AnswerPiece => ({ t, x, g }));
    if (!pieces.length) return false;
    found.pieces.push(...pieces);
    found.chars += lengthOf(pieces);
    if (g) told.add(g);
    return true;
  };
  await eachInSteps(content.work?.accounts ?? [], (account) => add('At a glance', account.name, factsOf(account)));
  await eachInSteps(content.blocks ?? [], (block) => {
    for (const { title, tab, source } of items({ content: { blocks: [block] } }))
      if (add(title, tab, [source, logText(block.log)].filter(Boolean).join('\n\n'))) found.sections += 1;
  });
  return { ...found, accounts: told.size, cut: [...leftOut] };
}

import type { Table } from '#core/shared/records.ts';
import type { App } from '#core/server/app.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Written } from '../../shared/mac.ts';
import { type Card, cardsOf } from './cards.ts';
import { fillContacts } from './fill-contacts.ts';

const patienceMs = 120_000;

/** The whole script; the cards come in as its argument, never as code. */
export const contactsScript: string = `function run(given) { return JSON.stringify((${fillContacts})(Application('Contacts'), JSON.parse(given[0]))); }`;

async function runScript(app: App, cards: Card[]): Promise<Written> {
  const ran = await app.use(systemPrograms).script(contactsScript, [JSON.stringify(cards)], { language: 'JavaScript', patienceMs });
  if (!ran.ok) throw new Error(ran.error);
  return JSON.parse(ran.stdout) as Written;
}

/** A refusal without a sentence lets the page say what usually helps: macOS asks the user first. */
export async function writeCards(
  app: App,
  type: Table,
  id: string,
  people: boolean,
  os: string = process.platform,
): Promise<Written | Refused> {
  if (os !== 'darwin') return { ok: false, error: 'The Contacts app is only there on a Mac.' };
  const cards = await cardsOf(app, type, id, people);
  if (!cards.length) return { ok: false, error: 'This record is not there any more.' };
  try {
    return await runScript(app, cards);
  } catch (error) {
    app.log(`[contacts] ${error instanceof Error ? error.message : error}`);
    return { ok: false, error: '' };
  }
}

import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { CardContract, CardContext } from './door.ts';

const budget = 60_000;
/** Earlier cards win the budget; those of other kinds follow in the order of their features. */
const first = ['analysis', 'documents', 'sharing', 'activities', 'techStack', 'accountTeam'];

export function makeCardContext(app: App): CardContext {
  const brought = new Map(app.gather('cardContracts').flatMap((contracts) => Object.entries(contracts)));
  const CARD_CONTRACTS = new Map<string, CardContract>(
    [...first, ...brought.keys()].flatMap((kind) => (brought.has(kind) ? [[kind, brought.get(kind)!]] : [])),
  );

  async function blockOf(kind: string, type: string, id: string): Promise<string> {
    try {
      return (await CARD_CONTRACTS.get(kind)!.aiContext(type, id, app)).trim();
    } catch (error) {
      app.log(`[ai] the card ${kind} could not be read: ${reasonOf(error)}`);
      return '';
    }
  }

  return {
    async buildCardAIContext(type, id, skip = []) {
      const blocks: string[] = [];
      let room = budget;
      for (const kind of CARD_CONTRACTS.keys()) {
        if (room <= 0) break;
        const block = skip.includes(kind) ? '' : await blockOf(kind, type, id);
        if (block) blocks.push(block.length > room ? `${block.slice(0, room)}\n…[trimmed to fit context budget]` : block);
        room -= block.length;
      }
      return blocks.length ? `\n${blocks.join('\n\n')}\n` : '';
    },
  };
}

import type { App } from '#core/server/app.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { OwnTrade } from '#outreach/engagement/server/door.ts';
import { packs } from '#packs/registry/server/door.ts';

const agents: OwnTrade = {
  companies: new RegExp(
    rawLines`
      \b(?:
        realty|realtors?|real estate (?:group|team|brokerage|agency|co(?:mpany)?)|brokerage|re/?max|sotheby’?'?s international|
        estate agents?
      )\b
    `,
    'i',
  ),
  titles: new RegExp(
    rawLines`
      \b(?:
        realtor|real estate (?:agent|broker|salesperson)|(?:listing|buyer’?'?s|selling) agent|(?:managing|associate) broker|
        estate agent
      )\b
    `,
    'i',
  ),
};

/** Other agents and their offices, once the user sells homes. */
export function ownTrade(app: App): OwnTrade | null {
  return app.use(packs).inUse().includes('real_estate') ? agents : null;
}

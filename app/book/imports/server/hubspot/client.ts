import { setTimeout as sleep } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';

/** An object as HubSpot returns it. */
export interface HubspotObject {
  id: string;
  properties: { [name: string]: string | null };
  associations?: { [type: string]: { results: { id: string }[] } };
}
interface Page {
  results?: HubspotObject[];
  paging?: { next?: { after?: string } };
}
export interface Hubspot {
  get<Answer>(path: string): Promise<Answer>;
  /** Every object of a type, 3,000 at most. */
  page(object: string, properties: string, associations?: string): Promise<HubspotObject[]>;
}

const mostPages = 30;
const mostTries = 4;

/** Asks HubSpot with the saved token. Fails with a sentence for the user. */
export function makeHubspot(app: App): Hubspot {
  async function get<Answer>(path: string): Promise<Answer> {
    const config = app.loadConfig();
    if (!config.hubspotToken) throw new Error('Paste your HubSpot private-app token first.');
    for (let tries = 1; ; tries += 1) {
      const answer = await app
        .fetch('', address(config, 'hubspotUrl') + path, { headers: { authorization: `Bearer ${config.hubspotToken}` } })
        .catch(() => null);
      if (!answer) throw new Error('HubSpot can’t be reached. Check the connection and try again.');
      if (answer.ok) return (await answer.json()) as Answer;
      if (answer.status === 401) throw new Error('HubSpot does not accept this token. Copy it again from your private app.');
      if (answer.status === 403)
        throw new Error('This token may not read that in HubSpot. Give the private app the read scopes for companies, contacts and deals.');
      if (answer.status !== 429 || tries === mostTries) throw new Error(`HubSpot answered with an error (${answer.status}).`);
      await sleep(1000 * Math.min(10, Number(answer.headers.get('retry-after')) || tries));
    }
  }
  return {
    get,
    async page(object, properties, associations) {
      const found: HubspotObject[] = [];
      let cursor: string | undefined;
      for (let pages = 0; pages < mostPages; pages += 1) {
        const more = `${associations ? `&associations=${associations}` : ''}${cursor ? `&after=${encodeURIComponent(cursor)}` : ''}`;
        const { results = [], paging } = await get<Page>(`/crm/v3/objects/${object}?limit=100&properties=${properties}${more}`);
        found.push(...results);
        cursor = paging?.next?.after;
        if (!cursor) break;
      }
      return found;
    },
  };
}

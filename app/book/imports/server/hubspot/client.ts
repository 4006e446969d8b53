import { setTimeout as sleep } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import { hubspotClient, type HubspotClient } from '../door.ts';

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
  /** Every object of a type, 3,000 at most: `cut` when there are more. */
  page(object: string, properties: string, associations?: string): Promise<{ found: HubspotObject[]; cut: boolean }>;
}

const mostPages = 30;
const mostTries = 4;
const patienceMs = 60_000;

export function makeHubspotClient(app: App): HubspotClient {
  return {
    async send(path, method = 'GET', body) {
      const config = app.loadConfig();
      const headers = {
        authorization: `Bearer ${config.hubspotToken?.trim()}`,
        accept: 'application/json',
        ...(body && { 'content-type': 'application/json' }),
      };
      for (let tries = 1; ; tries += 1) {
        const request = { method, headers, signal: AbortSignal.timeout(patienceMs), ...(body && { body: JSON.stringify(body) }) };
        const answer = await app.fetch('', address(config, 'hubspotUrl') + path, request).catch(() => null);
        if (!answer) throw new Error('HubSpot can’t be reached. Check the connection and try again.');
        if (answer.status !== 429 || tries === mostTries) return answer;
        await sleep(1000 * Math.min(10, Number(answer.headers.get('retry-after')) || tries));
      }
    },
  };
}

/** Reads from HubSpot with the saved token. Fails with a sentence for the user. */
export function makeHubspot(app: App): Hubspot {
  async function get<Answer>(path: string): Promise<Answer> {
    if (!app.loadConfig().hubspotToken) throw new Error('Paste your HubSpot private-app token first.');
    const answer = await app.use(hubspotClient).send(path);
    if (answer.ok) return (await answer.json()) as Answer;
    if (answer.status === 401) throw new Error('HubSpot does not accept this token. Copy it again from your private app.');
    if (answer.status === 403)
      throw new Error('This token may not read that in HubSpot. Give the private app the read scopes for companies, contacts and deals.');
    throw new Error(`HubSpot answered with an error (${answer.status}).`);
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
      return { found, cut: Boolean(cursor) };
    },
  };
}

import { startStandIn, type StandIn } from './stand-in.ts';

export interface HubspotObject {
  id: string;
  properties: Record<string, string | null>;
  associations?: Record<string, { results: { id: string }[] }>;
}
/** A HubSpot account, its objects by type. */
export interface Hubspot extends StandIn {
  objects: Record<string, HubspotObject[]>;
}

export async function startHubspot(token: string, objects: Record<string, HubspotObject[]>): Promise<Hubspot> {
  const stages = [
    { id: '11', label: 'qualified', metadata: { isClosed: 'false', probability: '0.4' } },
    { id: '12', label: 'Gewonnen', metadata: { isClosed: 'true', probability: '1.0' } },
  ];
  const standIn = await startStandIn(
    [
      [/^GET \/crm\/v3\/pipelines\/deals$/, () => ({ json: { results: [{ stages }] } })],
      [
        /^GET \/crm\/v3\/objects\/(\w+)$/,
        ({ query }, type) => {
          const [from, limit] = [Number(query.get('after') ?? 0), Number(query.get('limit'))];
          const all = objects[type] ?? [];
          const next = from + limit < all.length ? { paging: { next: { after: String(from + limit) } } } : {};
          return { json: { results: all.slice(from, from + limit), ...next } };
        },
      ],
    ],
    (asked) => (asked.token === token ? undefined : { status: 401, json: { message: 'Authentication credentials not found' } }),
  );
  return Object.assign(standIn, { objects });
}

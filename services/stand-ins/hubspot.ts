import { startStandIn, type StandIn } from './stand-in.ts';

export interface HubspotObject {
  id: string;
  properties: Record<string, string | null>;
  associations?: Record<string, { results: { id: string }[] }>;
}
/** A HubSpot account, its objects by type. It keeps what is written to it. */
export interface Hubspot extends StandIn {
  /** By standard object, its properties; and the schemas of the custom ones. */
  properties: Record<string, object[]>;
  schemas: object[];
  /** Of its first pipeline. */
  stages: object[];
  /** Off for a private app without the write scopes. */
  mayWrite: boolean;
  /** The objects that the private app may not read. */
  refused?: string;
  objects: Record<string, HubspotObject[]>;
}

export async function startHubspot(token: string, objects: Record<string, HubspotObject[]>): Promise<Hubspot> {
  const stages: object[] = [
    { id: '11', label: 'qualified', metadata: { isClosed: 'false', probability: '0.4' } },
    { id: '12', label: 'Gewonnen', metadata: { isClosed: 'true', probability: '1.0' } },
  ];
  const renewals = [
    { id: '21', label: 'Presentation scheduled' },
    { id: '22', label: 'Renewed', metadata: { isClosed: 'true', probability: '1.0' } },
  ];
  const objectAt = (path: string): HubspotObject | undefined =>
    objects[path.split('/')[0] ?? '']?.find(({ id }) => path.endsWith(`/${id}`));
  const standIn = await startStandIn(
    [
      [/^GET \/crm\/v3\/pipelines\/deals$/, () => ({ json: { results: [{ stages }, { stages: renewals }] } })],
      [/^GET \/crm\/v3\/properties\/(\w+)$/, (_, type) => ({ json: { results: account.properties[type] ?? [] } })],
      [/^GET \/crm\/v3\/schemas$/, () => ({ json: { results: account.schemas } })],
      [/^GET \/crm\/v3\/objects\/([\w-]+\/\w+)$/, (_, path) => objectAt(path) && { json: objectAt(path) }],
      [
        /^PATCH \/crm\/v3\/objects\/([\w-]+\/\w+)$/,
        ({ body }, path) => {
          if (!account.mayWrite) return { status: 403, json: { message: 'This app hasn’t been granted all required scopes' } };
          const { properties } = JSON.parse(body) as HubspotObject;
          const numbers = (account.properties[path.split('/')[0] ?? ''] ?? []) as { name: string; type?: string }[];
          const bad = numbers.find(({ name, type }) => type === 'number' && Number.isNaN(Number(properties[name] ?? 0)));
          if (bad) return { status: 400, json: { message: `Property values were not valid: ${bad.name}` } };
          Object.assign(objectAt(path)?.properties ?? {}, properties);
          return { json: objectAt(path) };
        },
      ],
      [
        /^GET \/crm\/v3\/objects\/([\w-]+)$/,
        ({ query }, type) => {
          if (type === account.refused) return { status: 403, json: { message: 'This app hasn’t been granted all required scopes' } };
          const [from, limit] = [Number(query.get('after') ?? 0), Number(query.get('limit'))];
          const all = objects[type] ?? [];
          const next = from + limit < all.length ? { paging: { next: { after: String(from + limit) } } } : {};
          return { json: { results: all.slice(from, from + limit), ...next } };
        },
      ],
    ],
    (asked) => (asked.token === token ? undefined : { status: 401, json: { message: 'Authentication credentials not found' } }),
  );
  const account: Hubspot = Object.assign(standIn, { objects, properties: {}, schemas: [], stages, mayWrite: true });
  return account;
}

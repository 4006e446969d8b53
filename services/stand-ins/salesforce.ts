import { startStandIn, type Given, type StandIn } from './stand-in.ts';

type Values = Record<string, unknown>;
export interface SalesforceObject {
  label: string;
  labelPlural: string;
  /** As `describe` tells them; each may be written unless it says otherwise. */
  fields: { name: string; type: string; label?: string; updateable?: boolean; referenceTo?: string[]; picklistValues?: object[] }[];
  records: Values[];
}
/** A Salesforce org that keeps what is written to it. It gives two records a page. */
export interface Salesforce extends StandIn {
  /** Ends the access token that was last given. */
  endToken(): void;
  isDown: boolean;
  /** Awaited before a PATCH is answered. */
  whilePatching?(): unknown;
}

const refusal = (status: number, message: string): Given => ({ status, json: [{ message }] });

export async function startSalesforce(objects: Record<string, SalesforceObject>): Promise<Salesforce> {
  let tokens = 1;
  const recordAt = (path: string): Values | undefined => {
    const [name = '', id] = path.split('/');
    return objects[name]?.records.find(({ Id }) => Id === id);
  };
  /** The records that the last query found. */
  let all: Values[] = [];
  function search(query: string): Given {
    const [, name = '', since, id] = /FROM (\w+)(?: WHERE (?:LastModifiedDate >= (\S+)|Id = '(\w+)'))?/.exec(query) ?? [];
    const isMeant = (record: Values): boolean =>
      id ? record['Id'] === id : !since || Date.parse(String(record['LastModifiedDate'])) >= Date.parse(since);
    all = (objects[name]?.records ?? []).filter(isMeant);
    return page(name, 0);
  }
  function page(name: string, from: number): Given {
    return {
      json: {
        records: all.slice(from, from + 2),
        ...(from + 2 < all.length && { nextRecordsUrl: `/services/data/v59.0/query/${name}-${from + 2}` }),
      },
    };
  }
  const standIn = await startStandIn(
    [
      [/^POST \/services\/oauth2\/token$/, () => ({ json: { access_token: `access-${tokens}`, instance_url: org.url } })],
      [
        /^GET \S+\/sobjects$/,
        () => ({
          json: {
            sobjects: Object.keys(objects).map((name) => ({ name, custom: name.includes('__'), queryable: true, updateable: true })),
          },
        }),
      ],
      [
        /^GET \S+\/sobjects\/(\w+)\/describe$/,
        (_, name) =>
          objects[name] && { json: { ...objects[name], fields: objects[name].fields.map((field) => ({ updateable: true, ...field })) } },
      ],
      [/^GET \S+\/query$/, ({ query }) => search(query.get('q') ?? '')],
      [/^GET \S+\/query\/(\w+-\d+)$/, (_, cursor) => page(cursor.split('-')[0] ?? '', Number(cursor.split('-')[1]))],
      [
        /^GET \S+\/sobjects\/(\w+\/\w+)$/,
        (_, path) => (recordAt(path) ? { json: recordAt(path) } : refusal(404, 'The requested resource does not exist')),
      ],
      [
        /^PATCH \S+\/sobjects\/(\w+\/\w+)$/,
        async ({ body }, path) => {
          await org.whilePatching?.();
          Object.assign(recordAt(path) ?? {}, JSON.parse(body));
          return { status: 204 };
        },
      ],
    ],
    ({ path, token }) => {
      if (org.isDown) return refusal(503, 'Down for maintenance');
      return path.includes('oauth2') || token === `access-${tokens}` ? undefined : refusal(401, 'Session expired or invalid');
    },
  );
  const org: Salesforce = Object.assign(standIn, { isDown: false, endToken: () => void (tokens += 1) });
  return org;
}

import { startStandIn, type StandIn } from './stand-in.ts';

type Entry = Record<string, unknown>;
/** A Pipeline CRM account: its lists by their path. */
export interface PipelineCrm extends StandIn {
  lists: Record<string, Entry[]>;
  /** Pages above this size time out at the service's gateway. */
  largestPage: number;
}

export async function startPipelineCrm(token: string, lists: Record<string, Entry[]>): Promise<PipelineCrm> {
  const standIn = await startStandIn(
    [
      [/^GET \/profile$/, () => ({ json: { first_name: 'Elin', last_name: 'Hale' } })],
      [
        /^GET \/(.+)$/,
        ({ query }, path) => {
          const [size, page] = [Number(query.get('per_page')), Number(query.get('page'))];
          if (size > crm.largestPage) return { status: 502 };
          const all = crm.lists[path] ?? [];
          return {
            json: {
              entries: all.slice((page - 1) * size, page * size),
              pagination: { total: all.length, pages: Math.ceil(all.length / size) },
            },
          };
        },
      ],
    ],
    ({ query }) => (query.get('api_key') === token ? undefined : { status: 401 }),
  );
  const crm: PipelineCrm = Object.assign(standIn, { lists, largestPage: 200 });
  return crm;
}

import { startStandIn, type Given, type Received, type StandIn } from './stand-in.ts';

/** The backends that a user may share through: a hosted table that wants its key, a sheet's script, and a hub server. */
export function startOwnBackend(tableKey: string): Promise<StandIn> {
  const rows: { id: number; to_email: string; record: object }[] = [];
  const keep = (to_email: string, record: object): Given => (rows.push({ id: rows.length + 1, to_email, record }), { status: 201 });
  const rowsFor = (address: string | null | undefined): typeof rows => rows.filter(({ to_email }) => to_email === address);
  const withoutKey = ({ path, headers }: Received): Given | undefined =>
    path.startsWith('/rest/') && headers['apikey'] !== tableKey ? { status: 401, json: { message: 'Invalid API key' } } : undefined;
  return startStandIn(
    [
      [/^POST \/rest\/v1\/transport$/, ({ body }) => keep(JSON.parse(body).to_email, JSON.parse(body).record)],
      [/^GET \/rest\/v1\/transport$/, ({ query }) => ({ json: rowsFor(query.get('to_email')?.replace(/^eq\./, '')) })],
      [/^POST \/(?:exec|transport)$/, ({ body }) => keep(JSON.parse(body).toEmail, JSON.parse(body))],
      [
        /^GET \/(?:exec|transport)$/,
        ({ query }) => ({ json: { records: rowsFor(query.get('to')).map(({ id, record }) => ({ ...record, _k: String(id) })) } }),
      ],
    ],
    withoutKey,
  );
}

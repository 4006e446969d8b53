import { expect, test } from 'vitest';
import { faultOf, hostile, requestWith } from '#core/server/testing-requests.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { services } from './services.ts';
import { startTeam } from './testing-team.ts';

test('every operation of the cloud answers what it was not made for with a sentence, to strangers and to members', async () => {
  await using world = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann] = world.installs;
  const { cloud } = world;
  cloud.page = () => '<html><head><title></title></head><body></body></html>';
  const { userEmail: email, installId, appToken: token } = ann.loadConfig();
  const caller = { email, installId, token, orgId: world.orgId };
  const published = { op: 'roomPublish', ...caller, payload: { title: 'Harlow' } };
  const { room } = await world.post<{ room: string }>(cloudPaths.transportProxyUrl, published);
  const faults = new Set<string>();
  const ask = async (name: string, path: string, init: RequestInit): Promise<void> => {
    const fault = await faultOf(() => fetch(cloud.address + path, init), 3000);
    if (fault) faults.add(`${name}: ${fault} to ${path} ${String(init.body).slice(0, 300)}`);
  };

  for (const [index, endpoint] of services.flatMap(({ endpoints }) => endpoints).entries()) {
    for (let at = 0; at < 16; at += 1) {
      const kind = at % 8 === 7 ? 'wrong' : at % 4 === 3 ? 'endless' : 'odd';
      const fields = { ...hostile(endpoint.sent, kind, at * 7 + index), ...(at % 4 && { room, ...caller }) };
      const { path, init } = requestWith(endpoint, { ...fields, ...(endpoint.op && { op: endpoint.op }) });
      await ask(`${endpoint.path} ${endpoint.op}`, path, init);
    }
  }
  const deep = `{"op":"roomPublish","payload":${'{"a":'.repeat(150_000)}1${'}'.repeat(150_001)}`;
  for (const body of ['{"op":', '[]', 'null', '{"name":{}}', '{"key":7}', deep])
    for (const path of new Set(
      services.flatMap(({ endpoints }) => endpoints.flatMap(({ method, path }) => (method === 'POST' ? path : []))),
    ))
      await ask(path, path, { method: 'POST', body });
  expect([...faults]).toEqual([]);
  expect(Object.keys(Object.prototype)).toEqual([]);
}, 600_000);

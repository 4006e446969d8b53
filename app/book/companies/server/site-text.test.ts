import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { startStandIn } from '../../../../services/stand-ins/stand-in.ts';
import { siteText } from '../shared/site-text.ts';
import { companyPages } from './door.ts';
import { answerSiteText } from './site-text.ts';

test('a company is told by its pages and by who handles its mail, whichever can be read', async () => {
  // It answers with its homepage where it has no such page.
  const pages: { [url: string]: string } = {
    'https://sea.example': 'Cold rooms',
    'https://sea.example/careers': 'Cold rooms',
    'https://sea.example/jobs': 'We run Ledgerline',
  };
  const answers: { [name: string]: string[] } = {
    'sea.example': ['20 b.mail.sea.example.', '10 ASPMX.L.google.com.'],
    'mail.example': ['0 mx.harbor-post.example.'],
    'none.example': ['0 .'],
  };
  const dns = await startStandIn([
    [/^GET \/$/, ({ query }) => ({ json: { Answer: answers[query.get('name') ?? '']?.map((data) => ({ data })) } })],
  ]);
  const app = await startTestApp([
    { services: [provide(companyPages, () => ({ grab: async (url: string) => pages[url] ?? '' }))], routes: [answerSiteText] },
  ]);
  await app.saveConfig({ dnsUrl: dns.url });
  const ask = async (companyUrl: string) => {
    await app.store.put('company', { id: 'c', companyUrl });
    return app.api(siteText, { companyId: 'c' });
  };
  expect(await ask('http://www.sea.example/en')).toEqual({
    ok: true,
    url: 'https://sea.example',
    siteText: 'Cold rooms',
    careersText: 'We run Ledgerline',
    mxProvider: 'Google Workspace',
    mxHosts: ['aspmx.l.google.com', 'b.mail.sea.example'],
  });
  expect(await ask('mail.example')).toEqual({
    ok: true,
    url: 'https://mail.example',
    mxProvider: 'Harbor Post',
    mxHosts: ['mx.harbor-post.example'],
  });
  expect([await ask('none.example'), await ask('')]).toMatchObject([{ error: 'site unreachable' }, { ok: false }]);
  await dns.close();
  await app.close();
});

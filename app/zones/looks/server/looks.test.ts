import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import type { Config } from '#core/shared/config.ts';
import { features } from '#features.server.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { changeSavedLooks, cleanLook, paintOf } from '../shared/site-look.ts';
import { defaultLook, setDefaultLook, stampLook } from '../shared/zone-look.ts';
import { slotOf } from './fonts.ts';
import { lookFromFacts, pageColor, type Facts } from './from-facts.ts';
import { okUrl, readSite } from './read-site.ts';

const colors = { bg: '#ffffff', text: '#111111', accent: '#cc3300' };
const look = cleanLook({ colors })!;

test.for<[string, string]>([
  ['"__DM_Sans_a1b2c3", "__DM_Sans_Fallback_a1b2c3"', 'DM Sans'],
  ['open-sans, sans-serif', 'Open Sans'],
  ['source-sans-pro, sans-serif', 'Source Sans 3'],
  ['"Manrope Variable", sans-serif', 'Manrope'],
  ['"Titillium Web", sans-serif', 'Titillium Web'],
  ['-apple-system, "Segoe UI", Roboto', ''],
])('the fonts %s give "%s"', ([stack, name]) => expect(slotOf(stack)).toMatchObject({ name }));

test('only public addresses are read', () => {
  const refused = ['localhost:3000', 'intranet', '192.168.1.10', '172.20.0.5', 'http://[::1]/', 'http://0x7f.1', 'nas.local'];
  expect(refused.filter(okUrl)).toEqual([]);
  expect(['Marsvik.example', '172.32.0.5'].map(okUrl)).toEqual(['https://marsvik.example/', 'https://172.32.0.5/']);
});

test('cleaning keeps nothing that could break out of a style sheet', () => {
  expect(cleanLook({ colors: { ...colors, accent: 'transparent' } })).toBeUndefined();
  expect([39.4, 39.5, 40, -3, undefined].map((radius) => cleanLook({ colors, radius })?.radius)).toEqual([39, 40, 999, 0, 8]);
  expect([250, 950, 640].map((weight) => cleanLook({ colors, head: { weight } })?.head?.weight)).toEqual([300, 700, 600]);
  const fonts = { body: { source: 'google', name: 'Inter";}', wanted: '</style>' } };
  const art = { gradient: 'linear-gradient(url(//x),red)', image: 'https://x.example/a);}' };
  expect(cleanLook({ colors: { ...colors, muted: 'red;}' }, fonts, art, logo: 'http://x.example/l.png' })).toEqual(look);
  expect(paintOf('linear-gradient(90deg,\n rgb(0,0,0), #fff), url("https://x.example/a.jpg")')).toEqual({
    gradient: 'linear-gradient(90deg, rgb(0,0,0), #fff)',
    image: 'https://x.example/a.jpg',
  });
});

test.for<[Facts, string]>([
  [{ sections: [['#111', 70]] }, '#111111'],
  [{ sections: [['#222', 30]], darkRun: 25 }, '#222222'],
  [{ darkRun: 60, footerBg: '#fff', headerBg: '#003' }, '#000033'],
  [{ darkRun: 40, footerBg: '#003' }, '#ffffff'],
  [{ sections: [['#111', 70]], docHeight: 0 }, '#ffffff'],
])('a white page with %j takes %s', ([facts, colour]) => expect(pageColor({ bg: '#fff', docHeight: 100, ...facts })).toBe(colour));

test('a site is read from its markup and its first eight sheets, past a broken rule', async () => {
  const links = Array.from({ length: 12 }, (_, at) => `<link rel="stylesheet" href="/s${at}.css">`).join('');
  const served: Record<string, string> = {
    '/': `<title>Marsvik | Fish</title><img class="custom-logo" src="data:image/gif;base64,R0" data-src="/fish.svg"><link rel="stylesheet" href="http://10.0.0.1/x.css">${links}<style>:root{--brand:#0a7a6b}</style>`,
    '/s0.css': `a{color red} body{background:#fdfcf7;color:#222;font-family:"Proxima Nova",sans-serif}
      @media (min-width:1px){h1,h2{font-family:Lora;font-weight:600}} .btn{background:var(--brand);border-radius:.25rem`,
  };
  const fetch = async (url: string): Promise<Response> =>
    new Response(served[new URL(url).pathname], { status: served[new URL(url).pathname] ? 200 : 404 });
  const read = await readSite('marsvik.example', { fetch });
  expect(read).toMatchObject({ look: { seen: { sheets: 1, sheetsFound: 12, thin: true } } });
  expect(cleanLook(read.ok && read.look)).toMatchObject({
    name: 'Marsvik',
    colors: { bg: '#fdfcf7', text: '#222222', accent: '#0a7a6b', buttonText: '#ffffff' },
    fonts: { heading: { name: 'Lora' }, body: { name: 'Montserrat', close: true, wanted: 'Proxima Nova' } },
    radius: 4,
    logo: 'https://marsvik.example/fish.svg',
  });
  expect(await readSite('marsvik.example/gone', { fetch })).toEqual({ ok: false, error: 'The site did not answer (HTTP 404).' });
});

const stock = '--wp--preset--color--vivid-red';
test.for([
  [
    'utility classes',
    '.bg-blue{--o:1;background-color:rgb(37 99 235/var(--o,1))} .text-gray{--o:1;color:rgb(17 24 39/var(--o,1))}',
    '#2563eb',
  ],
  [
    'a palette of which one colour is used',
    ':root{--red:#ff0000;--indigo:#4f39f6} .a{color:var(--indigo)} .b{background:var(--indigo)}',
    '#4f39f6',
  ],
  ['colours offered to writers', `:root{${stock}:#cf2e2e} .has-red{color:var(${stock})!important} .menu{color:#0a7a6b}`, '#0a7a6b'],
])('of a site with %s, the colour that its pages use is taken', async ([, css, accent]) => {
  const read = await readSite('marsvik.example', { fetch: async () => new Response(`<style>${css}</style>`) });
  expect(cleanLook(read.ok && read.look)?.colors).toMatchObject({ accent });
});

const site = { look: 'site', siteLookId: 'a', siteLook: look };
const partner = { zoneKind: 'work', work: { lens: 'partner', partnerDomain: 'eu.marsvik.example' } };
test.for<[string, ZonePayload, string, string | undefined, object]>([
  ['the clean default leaves no field', { look: 'midnight' }, 'clean', undefined, {}],
  ['a pick of clean holds against the default', {}, 'site:a', 'clean', { look: 'clean', lookSet: 1 }],
  ['a pick that names nothing gives way to the default', { look: 'midnight', lookSet: 1 }, 'site:a', 'site:gone', site],
  ['a saved look is read again', { ...site, siteLook: {}, lookSet: 1 }, 'clean', undefined, { ...site, lookSet: 1 }],
  [
    'a deleted look stays as the copy',
    { ...site, siteLookId: 'gone', lookSet: 1 },
    'midnight',
    undefined,
    { ...site, siteLookId: 'gone', lookSet: 1 },
  ],
  [
    'so it does when it is picked again',
    { ...site, siteLookId: 'gone', lookSet: 1 },
    'midnight',
    'site:gone',
    { ...site, siteLookId: 'gone', lookSet: 1 },
  ],
  ['a booking page wears none', { booking: {} }, 'site:a', 'midnight', { booking: {} }],
  ['a partner’s page wears their site', partner, 'midnight', undefined, { ...partner, ...site }],
  ['a Work Zone wears no built-in look', { zoneKind: 'work' }, 'midnight', 'editorial', { zoneKind: 'work' }],
])('%s', ([, payload, zoneLook, chosen, stamped]) => {
  const config: Config = { zoneLook, siteLooks: [{ id: 'a', host: 'marsvik.example', name: 'Marsvik', look }] };
  const once = stampLook({ ...payload }, config, chosen);
  expect(once).toEqual(stamped);
  expect(stampLook({ ...once }, config)).toEqual(stamped);
});

test.for([
  ['Home | Marsvik Seafood', 'Marsvik Seafood'],
  ['Fresh fish – Marsvik', 'Marsvik'],
  ['Home - Nordfisk', 'Nordfisk'],
  ['Home', 'marsvik.example'],
])('the site titled “%s” is called %s', ([title, name]) => {
  expect(lookFromFacts({ title }, 'https://www.marsvik.example/')).toMatchObject({ name });
});

test('a look taken twice is saved once, and the default falls back when it is deleted', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.api(changeSavedLooks, { action: 'fromPage', url: 'https://www.marsvik.example/', raw: { link: '#c30' } });
  const { id } = app.loadConfig().siteLooks![0]!;
  const again = await app.api(changeSavedLooks, { action: 'fromPage', url: 'https://marsvik.example/a', raw: { link: '#03c' } });
  expect(again).toMatchObject({ id, looks: [{ host: 'marsvik.example', look: { colors: { accent: '#0033cc' } } }] });
  expect(await app.api(setDefaultLook, { look: 'neon' })).toMatchObject({ error: expect.stringContaining('Pick one of: clean') });
  expect(await app.api(setDefaultLook, { look: `site:${id}` })).toMatchObject({ look: `site:${id}` });
  await app.api(changeSavedLooks, { action: 'delete', id });
  expect(await app.api(defaultLook, {})).toMatchObject({ look: 'clean' });
});

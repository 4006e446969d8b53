import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '../shared/logo.ts';
import { companies } from './index.ts';

const picture = async (background: string): Promise<Buffer> =>
  sharp({ create: { width: 300, height: 300, channels: 3, background } })
    .png()
    .toBuffer();

test('an account without a logo gets the icon of its website, another one when the site moves, and keeps one by hand', async () => {
  const icons: Record<string, Buffer> = { 'quill.example': await picture('red'), 'quill.test': await picture('blue') };
  const asked: string[] = [];
  const app = await startTestApp([companies]);
  app.fetch = async (_, address) => {
    const { hostname, pathname } = new URL(String(address));
    asked.push(`${hostname}${pathname}`);
    if (pathname === '/') return new Response('<link rel="icon" href="/none.ico"><link rel="apple-touch-icon" href="/big.png">');
    return pathname === '/big.png' && icons[hostname] ? new Response(icons[hostname]) : new Response('', { status: 404 });
  };
  const look = async (id: string): Promise<string> => {
    const answer = await app.request(request(companyLogo, { id, fetch: 1 }).path);
    return `${answer.status} ${answer.headers.get('content-type')}`;
  };
  await app.store.put('company', { id: 'Comp-1', companyUrl: 'https://www.quill.example/about' });
  await app.store.put('partner', { id: 'Part-1', companyUrl: 'bare.example' });
  await app.store.put('company', { id: 'Comp-3', companyUrl: 'https://www.facebook.com/quill' });
  await app.store.put('company', {
    id: 'Comp-2',
    companyUrl: 'quill.example',
    companyLogo: 'https://cdn.example/own.png',
    companyLogoFrom: 'user',
  });

  expect([await look('Comp-1'), await look('Comp-1')]).toEqual(['200 image/png', '200 image/png']);
  expect(asked).toEqual(['quill.example/', 'quill.example/big.png']);
  const first = app.store.get('company', 'Comp-1');
  expect(first).toMatchObject({ companyLogoFrom: 'site', companyLogoDomain: 'quill.example' });

  expect([await look('Part-1'), await look('Part-1')]).toEqual(['204 null', '204 null']);
  expect(asked.filter((address) => address === 'bare.example/')).toHaveLength(1);

  expect([await look('Comp-3'), asked.some((address) => address.includes('facebook'))]).toEqual(['204 null', false]);

  await app.store.patch('company', 'Comp-1', { companyUrl: 'quill.test' });
  await vi.waitFor(() =>
    expect(app.store.get('company', 'Comp-1')).toMatchObject({ companyLogoFrom: 'site', companyLogoDomain: 'quill.test' }),
  );
  expect(app.store.get('company', 'Comp-1')?.companyLogo).not.toBe(first?.companyLogo);

  const before = asked.length;
  await app.store.patch('company', 'Comp-2', { companyUrl: 'quill.test' });
  await vi.waitFor(() => expect(app.lines.join('\n')).toContain('website is now quill.test (was quill.example); fetching its logo'));
  expect(app.store.get('company', 'Comp-2')?.companyLogo).toBe('https://cdn.example/own.png');
  expect(asked).toHaveLength(before);
  await app.close();
});

import { expect, test, vi } from 'vitest';
import { call, event, expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const url = 'https://zones.example/r/1/marsvik?utm_source=zovira';
const { asked } = serve({
  '/api/room/share': { ok: true, waiting: false },
  '/api/room/list': { ok: true, rooms: [{ id: 'Room-1', url, previewKey: 'own' }] },
});
await import('#core/page/ground.ts');
expose({ _zvChatSnapshot: () => '', _zvE2eWaitingToast: () => {} });
await import('./second-half.ts');
const { _saZonesBodyHtml } = await import('./list/card.ts');

test('a press on the address of an own page opens it as its owner, and the address itself stays fit to be sent', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  document.body.innerHTML = html`<a href="${url}" onclick="${call('_roomLookAt', url, event)}">${url}</a>`.text;
  const link = document.querySelector('a')!;
  link.click();
  await vi.waitFor(() => expect(open).toHaveBeenCalledWith(`${url}&pk=own`, '_blank', 'noopener'));
  expect(link.href).toBe(url);
});

test('a zone is shared with an address that was copied with its name', async () => {
  document.body.innerHTML = '<dialog open><input id="rsTeamEmail" value="Ben Birch &lt;Ben@birch.example&gt;" /><button></button></dialog>';
  await on._roomShareTeam('Room-1', document.querySelector('dialog button')!);
  expect(asked.find(({ path }) => path === '/api/room/share')?.body).toMatchObject({ toEmail: 'ben@birch.example' });
});

test('a page that somebody else shared says whose it is and can be opened from the list', async () => {
  const shared = { id: 'Room-2', entityName: 'Marsvik', published: true, views: 0, newCount: 0, unanswered: 0, pings: 0, url };
  const row = _saZonesBodyHtml([{ ...shared, teamZone: true, sharedBy: 'paulo@scales.example' }], new Map()).text;
  document.body.innerHTML = row;
  expect(document.querySelector<HTMLAnchorElement>('a[aria-label="Open the page"]')?.href).toBe(url);
  expect(document.body.textContent).toContain('From paulo@scales.example');
});

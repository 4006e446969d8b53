import { expect, test, vi } from 'vitest';
import { html } from '#core/page/html.ts';
import { on } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const picture = 'https://tracker.example/seen.png';
const served = serve({
  '/api/config': { userName: 'Elin Hale' },
  '/api/entity-types': { ok: true, types: {} },
  '/api/entity-emails/c1': {
    emails: [
      {
        id: 'm2',
        subject: 'Re: Pricing',
        sentAt: '2019-03-02T10:00:00Z',
        direction: 'outbound',
        contactName: 'Dana',
        to: 'dana@x.example',
      },
      { id: 'm1', subject: 'Pricing', sentAt: '2019-03-01T10:00:00Z', direction: 'inbound', from: 'Dana <dana@x.example>' },
      { id: 'm0', subject: 'Visit', sentAt: '2019-02-01T10:00:00Z', direction: 'inbound', from: 'Bo <bo@x.example>' },
    ],
  },
  '/api/mail-html/m2': { ok: true, remote: false, html: '<p>Hello</p>', files: [{ idx: 1, name: 'Quote.pdf', mime: '' }] },
  '/api/mail-html/m1': {
    ok: true,
    remote: true,
    files: [],
    html: `<p style="height:300px">Hi <a href="mailto:tom@x.example">Tom</a> <a href="https://x.example/">x</a></p><img src="${picture}"><img src="data:," onerror="parent.ran = 1"><script>parent.ran = 1</script>`,
  },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const frame = (id: string): HTMLIFrameElement => document.querySelector<HTMLIFrameElement>(`[data-mail=${id}] iframe`)!;

test('a conversation opens at its newest message; a mail runs nothing and reaches for no picture until it may', async () => {
  const section = SECTION_REGISTRY['email_history']!;
  const context = { type: 'company', id: 'c1' } as CardContext;
  Object.assign(context, await section.loadEntity?.(context));
  document.body.insertAdjacentHTML('beforeend', `<div style="position:fixed;inset:0">${section.renderEntity?.(context)}</div>`);
  section.afterRender?.(context, document);
  expect([...document.querySelectorAll('.mail-list .two')].map(({ textContent }) => textContent?.replace(/\s+/g, ' ').trim())).toEqual([
    'Dana2Mar 2, 2019 Pricing',
    expect.stringContaining('Visit'),
  ]);
  await vi.waitFor(() => expect(frame('m2')?.contentDocument?.body.textContent).toContain('Hello'));
  expect(document.querySelector('.letter-files')?.textContent.trim()).toBe('Quote.pdf');

  on._ehMsgToggle(1);
  await vi.waitFor(() => expect(Number.parseInt(frame('m1')?.style.height)).toBeGreaterThan(300));
  const policy = (): string => frame('m1').contentDocument?.querySelector('meta[http-equiv]')?.getAttribute('content') ?? '';
  expect([(window as { ran?: number }).ran, policy()]).toEqual([undefined, expect.not.stringContaining('https:')]);
  // Its links do what they do in the inbox: one to an address writes here, one to the web asks first.
  const compose = vi.spyOn(on, '_mailComposeLink').mockReturnValue(true);
  for (const link of frame('m1').contentDocument!.querySelectorAll('a')) link.click();
  await vi.waitFor(() => expect(document.querySelector('#zvLinkGuard')?.textContent).toContain('https://x.example/'));
  expect(compose.mock.calls).toEqual([['mailto:tom@x.example']]);
  document.querySelector<HTMLDialogElement>('#zvLinkGuard')?.close();
  document.querySelector<HTMLElement>('[data-mail=m1] .pictures button')?.click();
  await vi.waitFor(() => expect(policy()).toContain('https:'));
  on._ehMsgToggle(1);
  expect(frame('m1')).toBeNull();

  // Mail comes while a summary is written: it lands where its thread stands then.
  const written = Promise.withResolvers<object>();
  served.answers['/api/inbox/thread-summary'] = ({ generate }: { generate: boolean }) => (generate ? written.promise : { ok: true });
  const slot = (): Element | null => document.querySelector('.history-summary');
  on._ehOpen('m2');
  await vi.waitFor(() => expect(slot()?.textContent).toBe('Summarize this thread'));
  slot()?.querySelector('button')?.click();
  const came = { id: 'm3', subject: 'Roof', sentAt: '2019-03-03T10:00:00Z', direction: 'inbound', from: 'Bo <bo@x.example>' } as const;
  section.renderEntity?.({ ...context, emails: [came, ...context.emails!] });
  on._ehRefresh();
  await vi.waitFor(() => expect(slot()?.textContent).toBe('Summarize this thread'));
  written.resolve({ ok: true, summary: 'Dana has the price.' });
  await vi.waitFor(() => expect(slot()?.textContent).toContain('Dana has the price.'));
  const shared = vi.spyOn(on, '_maybeShare').mockResolvedValue(undefined as never);
  on._entityDetailState = { id: 'c1', type: 'company', record: {} } as typeof on._entityDetailState;
  [...slot()!.querySelectorAll('button')].at(-1)?.click();
  expect(shared.mock.lastCall?.[0]).toMatchObject({ record: { body: 'Dana has the price.', subject: 'Summary: Pricing' } });

  served.answers['/api/entity-emails/c1'] = { ok: false, error: 'broken' };
  expect(
    String(section.renderEntity?.({ ...context, emails: undefined, ...(await section.loadEntity?.(context)) } as unknown as CardContext)),
  ).toContain('Mail could not be read.');
});

test('a mail that somebody shared into an account is read there, as text', async () => {
  const payload = { subject: 'Pricing', direction: 'inbound', body: '<p>The price<br>holds</p><img src=x onerror="parent.ran = 2">' };
  const room = { room: { id: 'r1' }, shared: [{ id: 'n1', entityType: 'email_send', payload }] };
  document.body.insertAdjacentHTML('beforeend', String(SECTION_REGISTRY['email_history']?.renderRoom?.(room as unknown as CardContext)));
  document.querySelector<HTMLElement>('#rmEmIn_r1:not([hidden]) .two')?.click();
  const body = (): string | undefined => document.querySelector<HTMLIFrameElement>('dialog iframe')?.contentDocument?.body.innerHTML;
  await vi.waitFor(() => expect(body()).toMatch(/^<p[^>]*>The price<br>holds<\/p>$/));
});

test('a frame that was measured before its mail came is as tall as the mail', async () => {
  const mail = document.createElement('iframe');
  Object.assign(mail, { srcdoc: '<!doctype html><body style="margin:0"><div style="height:60px">Short</div>' });
  const loaded = new Promise((done) => mail.addEventListener('load', done, { once: true }));
  document.body.append(mail);
  on.mailHeight(mail);
  await loaded;
  expect(on.mailHeight(mail)).toBe(60);
});

test('an open mail follows the theme, unless it brings colours of its own', async () => {
  const root = document.documentElement;
  const place = document.createElement('div');
  document.body.append(place);
  const paperOf = (frame: HTMLIFrameElement): string =>
    frame.contentDocument?.body ? getComputedStyle(frame.contentDocument.body).backgroundColor : '';
  const papers = (): string[] => Array.from(place.querySelectorAll('iframe'), paperOf);
  root.style.setProperty('--bg', 'rgb(1, 2, 3)');
  place.innerHTML = html`${on.mailFrame('Plain', false)}${on.mailFrame('<p style="color:red">Red</p>', false)}`.text;
  const white = 'rgb(255, 255, 255)';
  await expect.poll(papers).toEqual(['rgb(1, 2, 3)', white]);
  root.style.setProperty('--bg', 'rgb(4, 5, 6)');
  await expect.poll(papers).toEqual(['rgb(4, 5, 6)', white]);
  root.style.removeProperty('--bg');
});

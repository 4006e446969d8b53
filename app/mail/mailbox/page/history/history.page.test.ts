import { expect, test, vi } from 'vitest';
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
        sentAt: '2026-03-02T10:00:00Z',
        direction: 'outbound',
        contactName: 'Dana',
        to: 'dana@x.example',
      },
      { id: 'm1', subject: 'Pricing', sentAt: '2026-03-01T10:00:00Z', direction: 'inbound', from: 'Dana <dana@x.example>' },
      { id: 'm0', subject: 'Visit', sentAt: '2026-02-01T10:00:00Z', direction: 'inbound', from: 'Bo <bo@x.example>' },
    ],
  },
  '/api/mail-html/m2': { ok: true, remote: false, html: '<p>Hello</p>', files: [{ idx: 1, name: 'Quote.pdf', mime: '' }] },
  '/api/mail-html/m1': {
    ok: true,
    remote: true,
    files: [],
    html: `<p style="height:300px">Hi</p><img src="${picture}"><img src="data:," onerror="parent.ran = 1"><script>parent.ran = 1</script>`,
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
    'Dana2Mar 2 Pricing',
    expect.stringContaining('Visit'),
  ]);
  await vi.waitFor(() => expect(frame('m2')?.contentDocument?.body.textContent).toContain('Hello'));
  expect(document.querySelector('.letter-files')?.textContent.trim()).toBe('Quote.pdf');

  on._ehMsgToggle(1);
  await vi.waitFor(() => expect(Number.parseInt(frame('m1')?.style.height)).toBeGreaterThan(300));
  const policy = (): string => frame('m1').contentDocument?.querySelector('meta[http-equiv]')?.getAttribute('content') ?? '';
  expect([(window as { ran?: number }).ran, policy()]).toEqual([undefined, expect.not.stringContaining('https:')]);
  document.querySelector<HTMLElement>('[data-mail=m1] .pictures button')?.click();
  await vi.waitFor(() => expect(policy()).toContain('https:'));
  on._ehMsgToggle(1);
  expect(frame('m1')).toBeNull();

  served.answers['/api/entity-emails/c1'] = { ok: false, error: 'broken' };
  expect(
    String(section.renderEntity?.({ ...context, emails: undefined, ...(await section.loadEntity?.(context)) } as unknown as CardContext)),
  ).toContain('Mail could not be read.');
});

import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openBoard } from '../testing.ts';

const text = (): string => document.querySelector('#companyReport .dialog-body')?.textContent ?? '';

test('each length of a report is made once; a forced one is made again', async () => {
  const { answers, asked } = await openBoard([]);
  let made = 0;
  answers['/api/company-report'] = ({ mode }: { mode: string }) => ({
    ok: true,
    html: `<p onclick="x()">${mode} ${++made}</p><script>x()</script>`,
    counts: { contacts: 2 },
  });
  const asks = (): number => asked.filter(({ path }) => path === '/api/company-report').length;
  await on._companyReport('c-1', 'Marsvik');
  expect(text()).toMatch(/2 contacts · made .*full 1/s);
  expect(document.querySelector('.report')?.innerHTML).toBe('<p>full 1</p>');
  await on._companyReport('c-1', 'Marsvik', 'condensed');
  await on._companyReport('c-1', 'Marsvik', 'full');
  expect([text().includes('full 1'), text().includes('kept from'), asks()]).toEqual([true, true, 2]);
  await on._companyReport('c-1', 'Marsvik', 'full', true);
  expect([text().includes('full 3'), asks()]).toEqual([true, 3]);
  answers['/api/company-report'] = { ok: false, error: 'No key for the AI.' };
  await on._companyReport('c-2', 'Other');
  expect(text()).toBe('No key for the AI.');
  document.querySelector<HTMLDialogElement>('#companyReport')?.close();
});

test('a built mail says who it is from, and which mail it answers', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2026, 9, 22, 8, 5, 9) });
  const headers = (): string[] => on._zvEmlIdentityHeaders('\r\n').split('\r\n');
  expect(headers()).toEqual(['Date: Thu, 22 Oct 2026 08:05:09 GMT', `Message-ID: ${on._zvLastEmlMid}`, '']);
  expect(on._zvLastEmlMid).toMatch(/^<zv-[a-z\d]+-[a-z\d]+@[a-z.]+\.local>$/);

  on._inboxMeEmails = ['Me@harlow.example'];
  on._zvPeopleInfo = { 'me@harlow.example': { name: 'Ada "Ace" King\r\nBcc: x@x.example' } };
  on._zvReplyRef = { messageId: 'a@b', references: '<first@b>\r\n <a@b>' };
  expect(headers().filter((line) => /^(From|In-Reply|Refer|Bcc)/.test(line))).toEqual([
    'From: "Ada Ace King Bcc: x@x.example" <Me@harlow.example>',
    'In-Reply-To: <a@b>',
    'References: <first@b>  <a@b>',
  ]);
  on._zvPeopleInfo = { 'me@harlow.example': { name: 'Jörg' } };
  expect(headers()[0]).toBe('From: =?UTF-8?B?SsO2cmc=?= <Me@harlow.example>');
  on._zvReplyRef = { messageId: '<c@d>' };
  expect(headers().at(-2)).toBe('References: <c@d>');
  vi.useRealTimers();
});

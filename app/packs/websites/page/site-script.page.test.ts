import { expect, onTestFinished, test, vi } from 'vitest';
import { siteScript } from '../shared/site-script.ts';

const form = `<form data-zvform="club_join" data-title="Join the team" data-thanks="Thanks!" novalidate>
  <input name="name" required><input name="email" type="email" required>
  <select data-label="Joining as"><option value="">Choose…</option><option>A youth rider</option></select>
  <input data-label="Grade or age"><textarea name="message"></textarea>
  <input name="hp"><button type="submit">Send</button><p class="status"></p></form>`;

test('a form sends what was typed as one message, keeps it when that fails, and sends nothing for a robot', async () => {
  const sent: URLSearchParams[] = [];
  let status = 500;
  class Request {
    status = 0;
    responseText = '{"ok":false,"error":"Enter a valid email address."}';
    onloadend?: () => void;
    open(): void {}
    setRequestHeader(): void {}
    send(body: string): void {
      sent.push(new URLSearchParams(body));
      this.status = status;
      this.onloadend?.();
    }
  }
  vi.stubGlobal('XMLHttpRequest', Request);
  onTestFinished(() => {
    vi.unstubAllGlobals();
  });
  document.body.innerHTML = form;
  document.body.dataset['submit'] = 'https://leads.example/submit';
  document.body.dataset['key'] = 'lf_1';
  const script = document.createElement('script');
  script.textContent = siteScript;
  document.body.append(script);

  const field = (selector: string): HTMLInputElement => document.querySelector(selector)!;
  const press = (): string => {
    field('button').click();
    return document.querySelector('.status')!.textContent;
  };
  expect(press()).toBe('Please fill in the marked field.');
  field('[name=name]').value = 'Ada Stone';
  field('[name=email]').value = 'ada';
  expect(press()).toBe('Please check the marked field.');
  expect(sent).toEqual([]);

  field('[name=email]').value = 'ada@example.com';
  field('select').value = 'A youth rider';
  field('[name=message]').value = 'She loves hills';
  expect(press()).toMatch(/did not go through/);
  expect(field('[name=name]').value).toBe('Ada Stone');
  status = 400;
  expect(press()).toBe('Enter a valid email address.');
  status = 200;
  expect(press()).toBe('Thanks!');
  expect(field('[name=name]').value).toBe('');
  expect(Object.fromEntries(sent[2]!)).toMatchObject({
    key: 'lf_1',
    name: 'Ada Stone',
    email: 'ada@example.com',
    message: 'SITE FORM: club_join · Join the team\nJoining as: A youth rider\n\nShe loves hills',
  });

  field('[name=name]').value = 'Robot';
  field('[name=email]').value = 'r@example.com';
  field('[name=hp]').value = 'x';
  expect(press()).toBe('Thanks!');
  expect(sent).toHaveLength(3);
});

test('a page can be read before its fonts have come, and wears them then', async () => {
  const fonts = document.createElement('link');
  Object.assign(fonts, { rel: 'stylesheet', media: 'print', href: 'data:text/css,h1{color:red}' });
  const script = document.createElement('script');
  script.textContent = siteScript;
  document.body.replaceChildren(fonts, script);
  await vi.waitFor(() => expect(fonts.media).toBe('all'));
});

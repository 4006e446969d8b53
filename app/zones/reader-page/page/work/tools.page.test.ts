import { expect, test } from 'vitest';
import { html } from '#core/page/html.ts';
import { zone } from '../base/state.ts';
import { wzAskHtml } from './tools.ts';

test('the answer to a question about an account reads there as it does under Questions', () => {
  const at = '2027-03-02T09:00:00.000Z';
  zone.QLIST = [{ id: at, at, name: 'Mia', text: 'Who signs?\nAnd when?', about: 'account:c1' }];
  zone.QANS = [{ qid: at, at, name: 'Ann', text: '**Elin** does, see https://quill.example/sign.' }];
  const box = document.createElement('div');
  box.innerHTML = html`${wzAskHtml({ cid: 'c1', name: 'Marsvik' })}`.text;
  expect(box.querySelector('.zp-below strong')?.textContent).toBe('Elin');
  expect(box.querySelector('.zp-below a')?.getAttribute('href')).toBe('https://quill.example/sign');
  expect(box.querySelector('.zp-below')?.textContent).toContain('— Ann');
});

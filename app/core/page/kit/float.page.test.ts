import { userEvent } from 'vitest/browser';
import { beforeEach, expect, test } from 'vitest';
import { html } from '../html.ts';
import { openFrame } from '../testing.ts';
import { openFloat } from './float.ts';
import { openMenu } from './menu.ts';

beforeEach(openFrame);

test('Tab leads out of a popover or a menu to what follows the button that opened it', async () => {
  document.body.insertAdjacentHTML('afterbegin', '<button id="before"></button><button id="opens"></button><button id="after"></button>');
  const opens = document.getElementById('opens')!;
  const content = html`<input /><button type="button">Save</button>`;
  const ways: [() => HTMLElement, keys: string, expected: string][] = [
    [() => openFloat(opens, { label: 'Name', content }), '{Tab}{Tab}', 'after'],
    [() => openFloat(opens, { label: 'Name', content }), '{Shift>}{Tab}{/Shift}', 'before'],
    [() => openMenu(opens, [{ label: 'One' }, { label: 'Two' }]), '{ArrowDown}{Tab}', 'after'],
  ];
  for (const [open, keys, expected] of ways) {
    opens.focus();
    const floating = open();
    await userEvent.keyboard(keys);
    expect([document.activeElement?.id, floating.isConnected && floating.matches(':popover-open')]).toEqual([expected, false]);
  }
});

test('the button of a menu opens it, closes it and opens it again', async () => {
  document.body.insertAdjacentHTML('afterbegin', '<button>More</button>');
  const button = document.querySelector('button')!;
  const shown: number[] = [];
  button.addEventListener('click', async () => {
    // What a menu offers may have to be read first.
    await new Promise((done) => setTimeout(done, 20));
    openMenu(button, [{ label: 'One' }]);
    shown.push(document.querySelectorAll('.menu:popover-open').length);
  });
  for (const expected of [[1], [1, 0], [1, 0, 1]]) {
    await userEvent.click(button);
    await expect.poll(() => shown).toEqual(expected);
  }
});

test('a press in a frame closes what floats over the page, and not what the frame stands in', async () => {
  document.body.insertAdjacentHTML('afterbegin', '<button>More</button><iframe srcdoc="<button>Inside</button>"></iframe>');
  const frame = document.querySelector('iframe')!;
  await new Promise((loaded) => frame.addEventListener('load', loaded, { once: true }));
  const press = (one: HTMLIFrameElement): void => one.contentWindow!.focus();
  const floating = openMenu(document.querySelector('button')!, [{ label: 'One' }]);
  press(frame);
  await expect.poll(() => floating.isConnected).toBe(false);
  const around = openFloat(document.querySelector('button')!, { label: 'Preview', content: html`<input /><iframe></iframe>` });
  press(around.querySelector('iframe')!);
  await new Promise((done) => setTimeout(done, 60));
  expect([document.activeElement?.tagName, around.isConnected]).toEqual(['IFRAME', true]);
});

test('a popover that grows after it opened stays inside the window', async () => {
  document.body.insertAdjacentHTML('afterbegin', '<button style="position:fixed;bottom:60px;right:20px">More</button>');
  const floating = openFloat(document.querySelector('button')!, { label: 'People', content: html`<p>Loading…</p>` });
  floating.innerHTML = '<div style="width:300px;height:200px">All of them</div>';
  await expect
    .poll(() => {
      const { right, bottom } = floating.getBoundingClientRect();
      return right <= innerWidth - 7 && bottom <= innerHeight - 7;
    })
    .toBe(true);
});

test('a popover goes with the page that it was opened on, and stays when its button is drawn anew', async () => {
  document.body.insertAdjacentHTML('afterbegin', '<div class="panel active"><button>People</button></div>');
  const page = document.querySelector('.panel')!;
  const floating = openFloat(page.querySelector('button')!, { label: 'People', content: html`<button>Ann</button>` });
  page.innerHTML = '<button>People</button>';
  await new Promise((done) => setTimeout(done, 60));
  expect(floating.isConnected).toBe(true);
  page.classList.remove('active');
  await expect.poll(() => floating.isConnected).toBe(false);
});

test('a name typed in a menu leads to it, as a letter leads to each that begins with it', async () => {
  const labels = ['First name', 'Signature', 'Image…', 'Sensor breakfast', 'Tasting'];
  for (const [keys, expected] of [
    ['first', 'First name'],
    ['FirstName', 'First name'],
    ['sensor b', 'Sensor breakfast'],
    ['ss', 'Sensor breakfast'],
    ['sss', 'Signature'],
    ['t', 'Tasting'],
  ] as const) {
    const menu = openMenu(
      { clientX: 20, clientY: 20 },
      labels.map((label) => ({ label })),
    );
    await userEvent.keyboard(keys);
    expect([keys, document.activeElement?.textContent]).toEqual([keys, expected]);
    menu.hidePopover();
  }
});

test('the keys also lead to what a menu can’t do now, which says why and does nothing', async () => {
  const at = { clientX: 20, clientY: 20 };
  const focused = (): string | undefined => document.activeElement?.textContent;
  let runs = 0;
  const ai = { label: 'Ask an AI — none is set up yet', disabled: true, run: () => runs++ };
  const audit = { label: 'Audit websites — no key yet', disabled: true };
  const menu = openMenu(at, [ai, { label: 'Search' }, 'line', audit]);
  expect(focused()).toBe('Search');
  await userEvent.keyboard('{ArrowDown}');
  expect(focused()).toBe(audit.label);
  await userEvent.keyboard('{ArrowDown}{Enter}');
  expect([focused(), runs, menu.matches(':popover-open')]).toEqual([ai.label, 0, true]);
  menu.hidePopover();

  openMenu(at, [ai, audit]);
  expect(focused()).toBe(ai.label);
  await userEvent.keyboard('{Escape}');
});

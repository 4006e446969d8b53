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

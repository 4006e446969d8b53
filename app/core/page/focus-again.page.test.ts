import { expect, test } from 'vitest';
import { rememberFocus } from './focus-again.ts';
import { field } from './kit.ts';

test('who types into a field goes on typing there when it is drawn anew', () => {
  const draw = (): void => {
    document.body.innerHTML = `${field({ label: 'Name', value: 'Dana' }).text}${field({ label: 'Email', type: 'email', value: 'da' }).text}`;
  };
  for (const at of [0, 1]) {
    draw();
    document.querySelectorAll('input')[at]?.focus();
    const focusAgain = rememberFocus();
    draw();
    focusAgain(document.body);
    expect(document.activeElement).toBe(document.querySelectorAll('input')[at]);
  }
});

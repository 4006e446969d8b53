import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { showConfirm } from './questions.ts';
import './save-key.ts';

test('Enter in a line presses its button, and leaves the question that this asks to another press', async () => {
  const answers: boolean[] = [];
  const place = document.createElement('div');
  place.innerHTML = '<p data-enter><input /><button type="button" class="btn">Remove</button></p>';
  place.querySelector('button')!.onclick = async () => answers.push(await showConfirm('Remove it?', [], 'Remove'));
  document.body.append(place);
  place.querySelector('input')!.focus();
  await userEvent.keyboard('Ada{Enter}');
  await new Promise((done) => setTimeout(done, 100));
  expect(answers).toEqual([]);
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => answers).toEqual([false]);
  place.remove();
});

import { userEvent } from 'vitest/browser';
import { expect, test } from 'vitest';
import './typed-days.ts';

test('a typed day is told once it stands, and the press that leaves it is not lost', async () => {
  const place = document.createElement('div');
  const [told, pressed]: [string[], string[]] = [[], []];
  const draw = (day: string): void => {
    place.innerHTML = `<input type="date" value="${day}" aria-label="Day"><button>Next</button>`;
    place.querySelector('input')!.addEventListener('change', ({ target }) => {
      const { value } = target as HTMLInputElement;
      told.push(value);
      draw(value);
    });
    place.querySelector('button')!.addEventListener('click', () => pressed.push('Next'));
  };
  document.body.append(place);
  draw('2030-05-04');
  const type = async (keys: string): Promise<void> => {
    place.querySelector('input')!.focus();
    await userEvent.keyboard(keys);
  };
  await type('01162031');
  expect(told).toEqual([]);
  await userEvent.click(place.querySelector('button')!);
  await expect.poll(() => [told, pressed]).toEqual([['2031-01-16'], ['Next']]);
  await type('02{Enter}');
  expect(told).toEqual(['2031-01-16', '2031-02-16']);
  await type('03{Escape}');
  place.querySelector('input')!.blur();
  await type('04');
  place.querySelector('input')!.blur();
  await expect.poll(() => told.slice(2)).toEqual(['2031-04-16']);
  place.remove();
});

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
  await type('121532{Enter}');
  await type('121585{Enter}');
  expect(told.slice(-2)).toEqual(['2032-12-15', '1985-12-15']);
  place.remove();
});

test('a day that is half typed is not saved as none', async () => {
  document.body.innerHTML = `<form onsubmit="return false"><input type="date" value="2030-05-04"><button class="btn primary">Save</button></form>`;
  const [field, save] = [document.querySelector('input')!, document.querySelector('button')!];
  const told: string[] = [];
  for (const [one, type] of [
    [field, 'change'],
    [save, 'click'],
  ] as const)
    one.addEventListener(type, () => told.push(`${type} ${field.value}`));
  field.focus();
  await userEvent.keyboard('{Backspace}');
  await userEvent.click(save);
  expect([told, document.activeElement]).toEqual([[], field]);
  await userEvent.keyboard('06');
  await userEvent.click(save);
  expect(told).toEqual(['change 2030-06-04', 'click 2030-06-04']);
  field.focus();
  await userEvent.keyboard('{Backspace}');
  save.focus();
  field.focus();
  await userEvent.keyboard('{Backspace}{ArrowRight}{Backspace}{ArrowRight}{Backspace}');
  await userEvent.click(save);
  expect(told.slice(2)).toEqual(['change ', 'click ']);
});

import { beforeEach, expect, test } from 'vitest';
import { on } from '../handlers.ts';
import { button } from '../kit/button.ts';
import { openFrame } from '../testing.ts';
import type { IconItem } from './stored.ts';

beforeEach(openFrame);

test.each<[IconItem, string]>([
  [{ id: 'activities', icon: 'rocket' }, 'calendarday'],
  [{ id: 'activities', icon: 'globe' }, 'globe'],
  [{ id: 'summary', icon: 'logo' }, 'logo'],
  [{ id: 'inbox', icon: '🚀' }, 'rocket'],
  [{ id: 'custom:tour', icon: 'mistyped' }, 'truck'],
  [{ id: 'custom:other' }, 'grid'],
  [{ id: 'companies' }, 'building'],
])('the icon of %o is %s', (item, key) => {
  on._edtDef = (type) => (type === 'tour' ? { type, icon: '🚚' } : undefined);
  expect(on._navIconKey(item)).toBe(key);
});

test('a stored icon is drawn, a mistyped name is a missing icon, an emoji of one’s own stays', () => {
  const [grid, zap] = [on._entityIconHtml(''), on._entityIconHtml('zap')].map(String);
  expect(zap).not.toBe(grid);
  expect(String(on._entityIconHtml('⚡'))).toBe(zap);
  expect(String(on._entityIconHtml('zapp'))).toBe(grid);
  expect(String(on._entityIconHtml('🦖<', 20))).toBe('<span style="font-size:20px;line-height:1">🦖&lt;</span>');
  expect(['custom:x', 'inbox', 'deals-2'].map((id) => on._navIconFor(id, 'My deals'))).toEqual(['🗂️', '📨', '💰']);
});

test('a plain caption’s mark becomes an icon; a mark alone and rich content stay', () => {
  document.body.innerHTML = '<button>✎ Edit &lt;x&gt;</button><button>✎</button><button><b>+ Add</b></button><button>Plain</button>';
  on._iconizeGridButtons();
  const buttons = [...document.querySelectorAll('button')];
  expect(buttons.map((button) => [button.textContent, Boolean(button.querySelector('svg'))])).toEqual([
    ['Edit <x>', true],
    ['✎', false],
    ['+ Add', false],
    ['Plain', false],
  ]);
});

test('a button of the kit draws the mark of its caption as an icon, and is found by its whole caption', () => {
  document.body.innerHTML = ['+ Add', '✨ Fill from AI', '+3 more', 'Save'].map((label) => button({ label }).text).join('');
  const buttons = [...document.querySelectorAll('button')];
  expect(buttons.map((one) => [one.textContent, Boolean(one.querySelector('svg'))])).toEqual([
    ['+ Add', true],
    ['✨ Fill from AI', true],
    ['+3 more', false],
    ['Save', false],
  ]);
});

async function picture(draw: (canvas: CanvasRenderingContext2D) => void): Promise<HTMLImageElement> {
  const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 40 });
  draw(canvas.getContext('2d') as CanvasRenderingContext2D);
  const image = new Image();
  image.src = canvas.toDataURL();
  await image.decode();
  return image;
}

test('a shortcut’s picture is enlarged by its own margin, at most by 1.55, and gives way to a letter when it fails', async () => {
  const fits = [];
  for (const margin of [0, 5, 10, 20]) {
    const image = await picture((canvas) => canvas.fillRect(margin, margin, 40 - 2 * margin, 40 - 2 * margin));
    on._navIconFit(image);
    fits.push(image.style.transform);
  }
  expect(fits).toEqual(['', 'scale(1.333)', 'scale(1.55)', '']);
  document.body.innerHTML = on._navGlyph({ id: 'zvlink-1', kind: 'link', label: '<i>', url: 'https://example.com/?a=1' }, 20).text;
  const shown = document.querySelector('img') as HTMLImageElement;
  expect(shown.getAttribute('src')).toBe('/api/favicon?u=https%3A%2F%2Fexample.com%2F%3Fa%3D1');
  on._navGlyphFailed(shown);
  expect([document.body.textContent.trim(), document.querySelector('.glyph-tile')?.getBoundingClientRect().width]).toEqual(['<', 20]);
});

test('the picker stores keys only', () => {
  document.body.innerHTML = '<input id="etIcon" value="🦖"><button id="etIconCurrent"></button><div id="etIconGrid"></div>';
  const chosen = (): (string | undefined)[] => [
    document.querySelector<HTMLInputElement>('#etIcon')?.value,
    document.querySelector<HTMLElement>('[aria-pressed=true]')?.dataset['key'],
  ];
  on._etRenderIconPicker();
  expect(chosen()).toEqual(['grid', 'grid']);
  document.querySelector<HTMLElement>('[data-key=globe]')?.click();
  expect(chosen()).toEqual(['globe', 'globe']);
  expect(document.querySelector('[data-key=logo]')).toBeNull();
});

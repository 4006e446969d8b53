import { beforeEach, expect, test, vi } from 'vitest';
import { call, checked, element, event, expose, later, loader, on, value, wrap } from './handlers.ts';
import { html, type Html } from './html.ts';

const seen = vi.fn();
const handlers = {
  _tstSee: (...given: unknown[]): void => seen(...given),
  _tstType: (text: string, ticked: boolean, press: Event, box: HTMLInputElement): void => seen(text, ticked, press.type, box.id),
};
declare module './handlers.ts' {
  interface Handlers {
    _tstSee(...given: unknown[]): void;
    _tstType(text: string, ticked: boolean, press: Event, box: HTMLInputElement): void;
    _tstLate(text: string): string;
    _tstCount: number;
  }
}
wrap('_tstLate', 'early', (before) => (text) => `[${before(text)}]`);
expose(handlers);

const click = (content: Html): void => {
  document.body.innerHTML = content.text;
  document.querySelector<HTMLElement>('body > *')?.click();
};
beforeEach(() => void seen.mockClear());

test('arguments reach the handler as they are, whatever marks they hold', () => {
  const hostile = `'"\`<b>&amp;&#39;</b>\\ \\' \n\r\u2028\u2029 \${x} </script> ☃ 𝒳 ');alert(1);('`;
  const record = { id: hostile, tags: [null, 1.5, true], inner: { "o'hara": hostile } };
  click(html`<button onclick="${call('_tstSee', hostile, record, undefined)}"></button>`);
  expect(seen).toHaveBeenCalledExactlyOnceWith(hostile, record, undefined);
  for (let code = 0; code < 0x300; code++) {
    click(html`<button onclick="${call('_tstSee', String.fromCharCode(code))}"></button>`);
    expect(seen).toHaveBeenLastCalledWith(String.fromCharCode(code));
  }
  expect(() => call('_tstSee', () => 1)).toThrow();
});

test('the element’s own value and state, the event and the element come at the time of the act', () => {
  click(html`<input id="box" type="checkbox" value="a'b" onclick="${call('_tstType', value, checked, event, element)}" />`);
  expect(seen).toHaveBeenCalledExactlyOnceWith("a'b", true, 'click', 'box');
});

test('a function is wrapped once by each feature, whichever came first, and a taken name is refused', () => {
  expose({ _tstLate: (text: string) => text });
  const around = (before: (text: string) => string) => (text: string) => `(${before(text)})`;
  wrap('_tstLate', 'late', around);
  wrap('_tstLate', 'late', around);
  expect(on._tstLate('x')).toBe('([x])');
  expect(() => expose({ _tstLate: 1 })).toThrow('already');
  document.body.innerHTML = '<i id="_tstCount"></i>';
  const state = { _tstCount: 1 };
  expose(state);
  state._tstCount = 2;
  expect(on._tstCount).toBe(2);
});

test('a stand-in loads its code once, when it is first called', async () => {
  const load = vi.fn(async () => ({ double: (count: number) => 2 * count }));
  const code = loader(load);
  const { double } = later(code, ['double']);
  expect([load.mock.calls.length, await double(2), double(3), load.mock.calls.length]).toEqual([0, 4, 6, 1]);
});

import { beforeEach, expect, test, vi } from 'vitest';
import './added-people.ts';
import { call, expose, on } from './handlers.ts';
import { html } from './html.ts';
import { openDialog } from './kit/dialog.ts';
import { registerSection } from './sections.ts';
import { openFrame } from './testing.ts';

const refreshWhole = vi.fn();
const navigate = vi.fn();
const staged = [{ entityId: 'Cont-1' }, { entityId: 'Cont-2' }, { entityId: 'Cont-3' }];
let people = ['Ada'];

declare module './sections.ts' {
  interface CardContext {
    people?: string[];
  }
}
registerSection({
  type: 'contacts',
  label: 'Contacts',
  loadEntity: async () => ({ people }),
  renderEntity: ({ people: all }) =>
    html`<p style="height:900px">${String(all)}</p>${all?.map((name) => html`<button type="button" aria-label="${name}">Open</button>`)}`,
});
registerSection({ type: 'notes', label: 'Notes' });
const page: NonNullable<typeof on._entityDetailState> = { type: 'company', id: 'Comp-1', record: { id: 'Comp-1' } };

expose({
  _entityDetailRefresh: refreshWhole,
  _aiaStaged: staged,
  _aiaAddStaged(_index: number, button: HTMLButtonElement) {
    button.disabled = true;
    button.textContent = '…';
  },
  _ccmNavigateToRecord: navigate,
  async _ccmReject() {
    on._ccmState = null;
  },
});

const body = (): HTMLElement => document.querySelector('[data-edkey=contacts] > div') as HTMLElement;
const add = (at: number): HTMLButtonElement => document.querySelectorAll<HTMLButtonElement>('#people button')[at] as HTMLButtonElement;

function drawPeople(): void {
  const list = document.getElementById('people');
  const press = (at: number): string =>
    (call as unknown as (name: string, at: number) => { text: string })('_aiaAddStaged', at).text.replace(')', ',this)');
  if (list) list.innerHTML = staged.map((_, at) => `<button onclick="${press(at)}">+ Add</button>`).join('');
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval', 'Date'] });
  openFrame();
  document.body.insertAdjacentHTML(
    'beforeend',
    '<div id="people"></div><section class="card" data-edkey="contacts"><header></header><div style="height:100px;overflow:auto"></div></section><section class="card" data-edkey="notes"><div></div></section>',
  );
  drawPeople();
  on._entityDetailState = page;
  refreshWhole.mockClear();
});

test('a card is drawn in place and keeps its scroll; what can’t be is left to the whole page', async () => {
  expect(await on._zvCardRefresh(['contacts', 'absent'])).toBe(true);
  expect(body().firstChild?.textContent).toBe('Ada');
  body().scrollTop = 300;
  people = ['Ada', 'Bo'];
  await on._zvCardRefresh(['contacts']);
  expect([body().firstChild?.textContent, body().scrollTop]).toEqual(['Ada,Bo', 300]);
  expect(refreshWhole).not.toHaveBeenCalled();

  expect(await on._zvCardRefresh(['notes'])).toBe(false);
  on._entityDetailState = { ...page, scope: 'room' };
  expect(await on._zvCardRefresh(['contacts'])).toBe(false);
  expect(refreshWhole).toHaveBeenCalledTimes(2);
});

test('the focus stays on what it was on, and a form that is open keeps what is typed', async () => {
  people = ['Ada', 'Bo'];
  await on._zvCardRefresh(['contacts']);
  body().querySelector<HTMLElement>('[aria-label=Bo]')?.focus();
  people = ['Cy', 'Ada', 'Bo'];
  await on._zvCardRefresh(['contacts']);
  expect(document.activeElement?.ariaLabel).toBe('Bo');
  people = ['Cy', 'Ada'];
  await on._zvCardRefresh(['contacts']);
  expect(document.activeElement?.ariaLabel).toBe('Ada');

  const dialog = openDialog({ title: 'Ada', body: html`` });
  await on._zvCardRefresh(['contacts']);
  dialog.close();
  await vi.waitFor(() => expect(document.activeElement?.ariaLabel).toBe('Ada'));

  body().innerHTML = '<div class="editing"><textarea>Half a sentence</textarea></div>';
  await on._zvCardRefresh(['contacts']);
  expect(body().textContent).toBe('Half a sentence');
});

test('a person who was added or passed over stays marked, and the page stays', async () => {
  add(0).click();
  await on._ccmNavigateToRecord('contact', 'Cont-1', { id: 'Cont-1', companyId: 'Comp-1' });
  expect(navigate).not.toHaveBeenCalled();
  on._ccmState = { entityType: 'contact', entityId: 'Cont-2', record: {} };
  await on._ccmReject();
  drawPeople();
  vi.advanceTimersByTime(700);
  expect([0, 1, 2].map((at) => [add(at).textContent, add(at).disabled])).toEqual([
    ['✓ Added', true],
    ['Skipped', true],
    ['+ Add', false],
  ]);

  add(2).click();
  expect(add(2).textContent).toBe('…');
  vi.advanceTimersByTime(2800);
  expect([add(2).textContent, add(2).disabled]).toEqual(['+ Add', false]);
  on._ccmNavigateToRecord('contact', 'Cont-9', { id: 'Cont-9', companyId: 'Comp-2' });
  expect(navigate).toHaveBeenCalledOnce();
});

import { expect, test, vi } from 'vitest';
import { expose, type Handlers, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { WalkState } from '#day/start/shared/walkthrough.ts';
import type { FlowState } from './flow.ts';

openFrame();
serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

type Context = ReturnType<Handlers['_zvsWizCtx']>;
const kit = on._zvsWizKit;
const bare = {} as Context;

function draw(content: Html): HTMLElement {
  const place = document.createElement('div');
  place.innerHTML = content.text;
  return place;
}
const texts = (place: ParentNode, selector: string): (string | null)[] =>
  [...place.querySelectorAll(selector)].map((one) => one.textContent);

test('the pills before the current step lead back, and none does on the done card', () => {
  const labels = ['One', 'Two', 'Three', 'Four'];
  const pressable = (step: number): (string | null)[] => texts(draw(kit.head('Title', '', labels, step, '_zvsStep')), 'button');
  expect([pressable(1), pressable(3), pressable(4)]).toEqual([[], ['1 · One', '2 · Two'], []]);
});

test('what is left out leaves no gap, and words of others stay words', () => {
  const state = { step: 1, error: 'Put a number in.', busy: true, busyText: 'Saving…' } as WalkState;
  const nav = draw(kit.nav(bare, state, 0, '', '', '_zvsStep'));
  expect([texts(nav, 'button'), texts(nav, '.wiz-error, [role=status]')]).toEqual([[], ['Put a number in.', 'Saving…']]);
  const parts = [{ text: 'Saved' }, { ok: false, text: '<b>No</b>' }, { ok: null, text: 'Nothing needed' }];
  const done = draw(kit.done(bare, 'Done', parts));
  expect([texts(done, '.wiz-part i'), texts(done, '.wiz-part span'), texts(done, 'b')]).toEqual([
    ['✓', '!', '–'],
    ['Saved', '<b>No</b>', 'Nothing needed'],
    [],
  ]);
  expect([kit.plural(1, 'person', 'people'), kit.plural(0, 'domain'), kit.num(12_345)]).toEqual(['1 person', '0 domains', '12,345']);
});

test('a walkthrough waits for its read, keeps the user at what is missing, and presses once', async () => {
  interface State extends FlowState {
    o: { name: string };
  }
  let isThere = false;
  let pressed = 0;
  const press = Promise.withResolvers<string>();
  const flow = on._zvsWizFlow<State>({
    key: 'trial',
    said: 'a trial',
    title: 'Trial',
    onStep: '_zvsTrialStep',
    open: () => (isThere ? { o: { name: '' } } : { ok: false, error: 'The list could not be read.' }),
    again: async ({ o }) => (o.name += ' again'),
    steps: [
      { label: 'Name', needs: ({ o }) => !o.name && 'Give it a name.', draw: () => html`<input />` },
      { label: 'Here’s what happens', draw: ({ o }) => o.name },
    ],
    done: { title: 'Done' },
  });
  expose({ _zvsTrialStep: flow.step });
  on._zvsWizard(flow.walkthrough);
  const stage = (): string => document.getElementById('zvStartStage')?.innerText.replaceAll(/\s+/g, ' ') ?? '';

  await on._zvsWizOpen('trial');
  flow.set('name', 'Never');
  expect(stage()).toContain('The list could not be read.');
  expect(document.querySelector('.wiz-nav')).toBeNull();
  isThere = true;
  await on._zvsWizAgain();

  flow.step(2);
  expect([flow.mine()?.step, stage()]).toEqual([1, expect.stringContaining('Give it a name.')]);
  flow.set('name', 'Marsvik', false);
  expect(stage()).not.toContain('Give it a name.');
  const line = document.querySelector('#zvStartStage input')!;
  line.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await vi.waitFor(() => expect(flow.mine()?.step).toBe(2));
  // The Back above the steps leads to the step before, too, and not away from what was typed.
  on._zvsBack();
  expect([flow.mine()?.step, flow.mine()?.o.name]).toEqual([1, 'Marsvik']);
  flow.step(2);
  // What was made on another page is offered when the user comes back.
  await on.goPanel('menus');
  expect(flow.mine()?.o.name).toBe('Marsvik');
  await on.goPanel('summary');
  await vi.waitFor(() => expect(stage()).toContain('Marsvik again'));
  const work = async (): Promise<string> => {
    pressed++;
    return press.promise;
  };
  const [first, second] = [flow.press('Saving…', work), flow.press('Saving…', work)];
  flow.step(1);
  expect(stage()).toContain('Saving…');
  press.resolve('It was refused.');
  await Promise.all([first, second]);
  expect([pressed, flow.mine()?.step, flow.mine()?.error]).toEqual([1, 2, 'It was refused.']);
  await flow.press('Saving…', async () => [{ text: 'Saved.' }]);
  expect(texts(document, '#zvStartStage .wiz-part span')).toEqual(['Saved.']);
});

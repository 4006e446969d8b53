import { expect, test, vi } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';

const served = serve({});
// What the app asks by itself soon after its start is no card's question.
vi.useFakeTimers();
openFrame();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

/** What a card shows on a record of the first type that it fits. */
async function cardOf(type: string): Promise<HTMLElement> {
  const { fits: [of = 'company'] = [], loadEntity, renderEntity, count } = SECTION_REGISTRY[type]!;
  const record = { id: 'R-1', color: 'red', propertyRef: 'property:P-1', stops: [{ address: '1 Elm St' }] };
  const context: CardContext = { mode: 'entity', type: of, scope: of, id: 'R-1', record, docs: [], _primary: true, _idp: '' };
  Object.assign(context, await loadEntity?.(context).catch(() => undefined));
  const card = document.createElement('div');
  card.innerHTML = String(renderEntity?.(context));
  card.dataset['count'] = String(count?.(context) ?? '');
  return card;
}

// After a restart of the server each of these reads itself again, which only a card does that says so.
test('no card says that there is nothing where its data could not be read', async () => {
  const wrong: string[] = [];
  for (const type of Object.keys(SECTION_REGISTRY)) {
    served.asked.length = 0;
    const card = await cardOf(type);
    const none = card.querySelector('.empty:not([role=alert])');
    if (served.asked.length && none) wrong.push(`${type}: ${none.textContent}`);
    if (card.querySelector('[role=alert]') && card.dataset['count']) wrong.push(`${type} counts ${card.dataset['count']}`);
  }
  expect(wrong).toEqual([]);
});
